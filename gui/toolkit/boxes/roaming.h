#pragma once

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "toolkit/boxes/theme.h"

namespace torvale {

// Keeps its box, and so states and motions, wherever it's shown next: one place at a time.
struct Roaming {
    static constexpr bool roams = true;
    std::string key;  // in the whole window
    View child;
};

struct Shade {  // which side of the colours is seen; the other one goes gradually
    const Cell<bool>* dark;
    View child;
    double bleed() const { return 32; }
    void paint(Box& box, Canvas& canvas) const {
        const bool outer = canvas.dark, now = **dark;
        const double done =
            std::clamp(1 - std::abs(now - box.animate("dark", now, springs::fade)), 0.0, 1.0);
        canvas.dark = now;
        box.paint_children(canvas);
        canvas.dark = !now;
        if (done < 1)
            canvas.filtered(box.area(), {.opacity = 1 - done},
                            [&](Canvas& canvas) { box.paint_children(canvas); });
        canvas.dark = outer;
    }
};

struct Themed {  // offers the colours to what is in it; other ones come gradually
    Theme theme;
    View child;
    struct State {
        Picture before;  // how all of it looked
        bool dark = false;
    };
    void offer(Box& box) const {
        const auto* now = box.offered<Theme>();
        if (now && **now != theme && !box.ui.still && !box.area().empty()) {
            auto& s = box.state<State>();
            Picture before;
            before.record(box.size, box.ui.scale, [&](Canvas& canvas) {
                const Now painting(&box, Phase::paint);
                canvas.dark = s.dark;
                paint(box, canvas);
            });
            s.before = std::move(before);
            box.put("new", 0);
        }
        box.offer(theme);
    }
    void paint(Box& box, Canvas& canvas) const {
        auto& s = box.state<State>();
        s.dark = canvas.dark;
        const double shown = std::clamp(box.animate("new", 1, springs::fade), 0.0, 1.0);
        box.paint_children(canvas);
        if (shown < 1)
            canvas.stretched(s.before, box.area(), 1 - shown);
        else
            s.before.drop();
    }
};

}  // namespace torvale
