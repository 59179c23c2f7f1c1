/*
 * Draws two signs of work in progress, a turning ring and a bar with two runners. Neither keeps a
 * state for its motion: paint takes the phase from the box's clock, modulo a fixed period, and the
 * colour from the theme. Where the interface is still, nothing travels, and the phase only makes a
 * full ring or bar stronger and weaker.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "toolkit/boxes/theme.h"
#include "toolkit/view/ui.h"

namespace torvale {

// Something goes on, nobody knows for how long. All of them turn in step.

struct Activity {
    double size = 18;
    bool operator==(const Activity&) const = default;
    Access access(Box&) const { return {Role::progress}; }
    Size layout(Box&, Size) const { return {size, size}; }
    void paint(Box& box, Canvas& canvas) const {
        constexpr double full = 2 * std::numbers::pi, seconds = 3.2;
        const double round = std::fmod(box.clock(), seconds) / seconds;
        // Breathes twice a round and is 0 at both ends. As the arc also makes 3 whole turns a
        // round, the end meets the beginning without a jump.
        const double breath = (1 - std::cos(2 * full * round)) / 2;
        // Leaves a twelfth of the size free on each side: at 18 the line is 2 wide and the radius
        // (15 - 2) / 2 = 6.5.
        const double width = std::clamp(size / 9, 1.5, 4.0), radius = (size * 5 / 6 - width) / 2;
        const Point center = box.area().center();
        const Color color = theme().primary;
        const auto arc = [&](double start, double sweep) {
            return Path::arc(center, radius, start * full, sweep * full);
        };
        canvas.line(Path::circle(center, radius), color.fade(0.2), width);
        if (box.ui.still)
            canvas.line(Path::circle(center, radius), color.fade(0.3 + 0.5 * breath), width);
        else
            canvas.line(arc(3 * round + 0.14 * breath, 0.1 + 0.52 * breath), color, width);
    }
};

// Below a bar, as wide as that. It takes no room while nothing goes on.
struct LoadingBar {
    static constexpr double width = fill;
    bool active = false;
    bool operator==(const LoadingBar&) const = default;
    Access access(Box&) const { return {active ? Role::progress : Role::none}; }
    Size layout(Box&, Size offered) const { return {offered.width, 3}; }
    void paint(Box& box, Canvas& canvas) const {
        // The cap keeps the height within 3 if the spring overshoots.
        const double shown = std::min(box.animate("shown", active, springs::fade), 1.0);
        if (shown <= 0) return;
        constexpr double seconds = 1.8;
        const double round = std::fmod(box.clock(), seconds) / seconds, height = 3 * shown;
        const Color color = theme().primary.fade(std::min(4 * shown, 1.0));
        const auto part = [&](double start, double end, double opacity) {
            start = std::clamp(start, 0.0, 1.0) * box.size.width;
            end = std::clamp(end, 0.0, 1.0) * box.size.width;
            if (start < end)
                canvas.fill({start, 0, end - start, height}, color.fade(opacity), height / 2);
        };
        part(0, 1, 0.2);
        if (box.ui.still) return part(0, 1, 0.55 - 0.25 * std::cos(2 * std::numbers::pi * round));
        // Two runners: the first is long at the end, the second at the start.
        const double first = Ease{0.65, 0.8, 0.35, 0.95}.at(round / 0.6);
        const double second = Ease{0.15, 0.55, 0.5, 1}.at((round - 0.45) / 0.55);
        // Where its ease is 0 or 1, a runner lies outside the bar and clamping leaves nothing to
        // fill. At 0.5 the first spans 0.325 to 0.95.
        part(1.35 * first - 0.35, 1.9 * first, 1);
        part(3.07 * second - 2, 1.08 * second, 1);
    }
};

}  // namespace torvale
