#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <utility>

#include "kit/glass/glass.h"
#include "toolkit/boxes/theme.h"

namespace torvale {

// The part of a control that shows whether it's on. The control hears taps and keys; the thumb can
// also be dragged, and asks for the other state by `on_tap`.
struct Switch {
    bool on = false;
    std::function<void()> on_tap = {};

    static constexpr double travel = 20;
    struct Hold {
        bool down = false, dragged = false;
        double from = 0;
    };
    struct State : Hold {
        Glass thumb;
    };
    double bleed() const { return 8; }
    Rect looks_at(Box& box) const {
        return Box::nearest<GlassRoom>(&box)->on ? box.area().grown(16) : Rect();
    }
    Size layout(Box&, Size) const { return {52, 32}; }
    void paint(Box& box, Canvas& canvas) const {
        auto& s = box.state<State>();
        const Theme& t = theme();
        const double place =
            s.dragged ? box.value("place") : box.animate("place", on, springs::toggle);
        const double part = std::clamp(place, 0.0, 1.0);
        const bool lifts = s.down || std::abs(place - on) > 0.5;
        const double lift = box.animate("lift", lifts, springs::lift);
        canvas.fill(box.area(), t.track.mix(t.primary, part), 16);

        // The thumb is wider and flatter on its way, and larger than its track while it's held.
        const double way = std::sin(std::numbers::pi * part);
        const double width = std::lerp(24, 40, lift) + 10 * way;
        const double height = std::lerp(24, 40, lift) - 2 * way;
        const Rect thumb{16 + travel * place - width / 2, 16 - height / 2, width, height};
        if (lift > 0) canvas.shadow(thumb, 20, 2, 6, {0, 0, 0.2 * lift});
        const Color color = t.outline.mix(t.on_primary, part);
        if (above<GlassRoom>().on && lift > 0) {
            const double lit = std::min(lift, 1.0);
            canvas.fill(thumb, color.fade(1 - lit), 20);
            s.thumb.paint_over(box, canvas, {thumb, 20}, GlassStyle::lens(canvas.dark).scaled(lit));
        } else {
            canvas.fill(thumb, color.mix({0xFFFFFF}, lift), 20);
        }
    }
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        // Disabled meanwhile, what is held can still be let go.
        if (!on_tap && !s.down) return Claim::no;
        box.repaint();
        if (input.kind == Input::press)
            static_cast<Hold&>(s) = {.down = true, .from = box.value("place")};
        if (input.kind == Input::drag && (s.dragged || input.along(&Point::x))) {
            s.dragged = true;
            box.put("place", std::clamp(s.from + input.moved.x / travel, 0.0, 1.0));
            return Claim::sure;
        }
        if (input.kind == Input::press || input.kind == Input::drag) return Claim::maybe;
        if (!std::exchange(static_cast<Hold&>(s), {}).dragged) return Claim::no;
        const bool wanted = box.value("place") >= 0.5;
        if (input.kind == Input::release && on_tap && wanted != on) on_tap();
        return Claim::sure;
    }
};

}  // namespace torvale
