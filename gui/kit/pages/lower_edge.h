#pragma once

#include <algorithm>

#include "toolkit/boxes/theme.h"
#include "toolkit/view/ui.h"

namespace torvale {

// Holds a bar at the lower edge of the window. When there is no more room for it, it slides out.
struct LowerEdge {
    bool has_room = true;
    double below = 0;  // the bar
    View child;

    double bleed() const { return 72; }
    Size layout(Box& box, Size offered) const {
        double& in = box.state<double>();
        in = std::clamp(box.animate("in", has_room, springs::push), 0.0, 1.0);
        Box& bar = *box.children[0];
        const Size own = bar.layout(offered);
        bar.at = {box.ui.whole((offered.width - own.width) / 2),
                  offered.height - box.ui.whole((own.height + below) * in)};
        bar.inert = !has_room, bar.hidden = in == 0;
        return offered;
    }
    void paint(Box& box, Canvas& canvas) const {
        const double in = box.state<double>();
        const auto draw = [&](Canvas& canvas) { box.paint_children(canvas); };
        if (in < 1)
            canvas.filtered(box.area(), {.opacity = in}, draw);
        else
            draw(canvas);
    }
};

}  // namespace torvale
