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

}  // namespace torvale
