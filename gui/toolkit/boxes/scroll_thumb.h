#pragma once

#include <cmath>

#include "toolkit/boxes/theme.h"
#include "toolkit/view/ui.h"

namespace torvale {

// Shows where a list is while that moves, and a little longer. It's thicker for a pointer that
// could take it.
struct ScrollThumb {
    static constexpr double width = 14, least = 48;
    double length, seen_until;
    bool held;
    bool operator==(const ScrollThumb&) const = default;

    Size layout(Box&, Size) const { return {width, length}; }
    void paint(Box& box, Canvas& canvas) const {
        const bool wanted = held || box.hovered(), seen = wanted || box.ui.now < seen_until;
        if (seen && !wanted) box.repaint_at(seen_until);
        const double shown = box.animate("shown", seen, springs::fade, 0);
        const double strong = box.animate("strong", wanted, springs::follow);
        const double thick = std::lerp(6, 10, strong);
        const Color ink = theme().text.solid();
        const Color color{ink.light, ink.dark, std::lerp(0.25, 0.5, strong),
                          std::lerp(0.35, 0.65, strong)};
        canvas.fill({width - 2 - thick, 0, thick, length}, color.fade(shown), thick / 2);
    }
    Claim press(Box&, const Input&) const { return Claim::no; }  // the list hears it
};

}  // namespace torvale
