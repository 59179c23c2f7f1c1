#include "kit/floating/drops.h"

#include <algorithm>
#include <cmath>

#include "toolkit/boxes/theme.h"

namespace torvale {
namespace {

constexpr double kSmall = 0.41, kDrop = 0.25, kReach = 28, kRadius = 20;

double swung(Spring spring, double seconds) {  // from 0 to 1
    return Motion{0, 0, 0, 1, spring}.at(seconds).first;
}

// Rises to 1 at its peak and fades away.
double pulse(double seconds, double peak, double power) {
    const double part = seconds / peak;
    return part > 0 ? std::pow(part, power) * std::exp(power * (1 - part)) : 0;
}

double shortest(Rect area) {
    return std::min(area.width, area.height);
}
double longest(Rect area) {
    return std::max(area.width, area.height);
}

Point between(Point from, Point to, double part) {
    return from + (to - from) * part;
}

Point moved_into(Point at, Rect area) {
    if (area.empty()) return area.center();
    return {std::clamp(at.x, area.x, area.right()), std::clamp(at.y, area.y, area.bottom())};
}

}  // namespace

Drops Drops::opening(Rect menu, Rect control, double seconds) {
    constexpr Spring corners{324, 27};
    const double there = swung(springs::menu, seconds), small = shortest(control),
                 way = menu.center().y - control.center().y;
    const double factor = std::lerp(kSmall * small / menu.width, 1, there),
                 height = std::lerp(menu.width, menu.height, there),
                 left = std::clamp(1 - there, 0.0, 1.0);
    // It swings over its place, the more the further away that is.
    const double over =
        std::copysign(std::min(std::abs(way) / 30, 1.0) * 23 + std::abs(way) * 0.124, way) *
        pulse(seconds, 0.098, 3.3);
    const Rect body = around(between(control.center(), menu.center(), there) + Point{0, over},
                             menu.width * factor + (control.width - small) * left,
                             height * factor + (control.height - small) * left);
    const double round = 1 - swung(corners, std::max(seconds - 0.07, 0.0));
    const double radius = std::min(height / 2, 0.48 * menu.width * round + kRadius) * factor;

    const double size = std::lerp(1, kDrop, there);
    const Point goal = moved_into(between(control.center(), menu.center(), kDrop),
                                  menu.grown(-longest(control) * kDrop / 2 - kReach - 8));
    const Rect drop =
        around(between(control.center(), goal, there), control.width * size, control.height * size);
    return {{body, std::max(radius, 0.0), drop, kReach}, there};
}

Drops Drops::closing(Rect menu, Rect control, double opened, double seconds) {
    constexpr Ease ease_in{0.42, 0, 1, 1}, ease_in_out{0.42, 0, 0.58, 1};
    const double settled = ease_in.at((seconds - 0.4) / 0.1);  // at the end there's no swinging
    const double back = (swung(springs::droplet, seconds) - 1) * (1 - settled) + 1;
    Goo from = opening(menu, control, opened).shape;
    if (opened >= opens_in)
        from = {menu, kRadius,
                around(between(control.center(), menu.center(), kDrop), control.width * kDrop,
                       control.height * kDrop)};
    const Rect body = from.pane, drop = from.pill;
    const double small = shortest(control), way = body.center().y - control.center().y,
                 far = std::abs(way), side = way < 0 ? -1 : 1;
    const double lag = std::min(far * 0.21, 22.0) * pulse(seconds, 0.072, 2.4),
                 lead = std::min(far * 0.25, 19.0) * pulse(seconds, 0.176, 4.9);
    const double factor = std::lerp(1, kSmall * small / longest(body), back),
                 left = std::clamp(back, 0.0, 1.0);
    const Point down{0, side * (1 - settled)};
    const Rect pane =
        around(between(body.center(), control.center(), back) + down * lag,
               body.width * factor + (control.width - small) * left,
               std::lerp(body.height, body.width, back) * factor + (control.height - small) * left);
    const Rect pill = around(between(drop.center(), control.center(), back) - down * lead,
                             std::lerp(drop.width, control.width, back),
                             std::lerp(drop.height, control.height, back));
    const double parted = ease_in_out.at((seconds / closes_in - 0.6) / 0.3);
    const double radius = std::lerp(from.radius, body.width / 2, back) * factor;
    return {
        {pane, std::max(radius, 0.0), pill, std::min(seconds / 0.05, 1.0) * kReach * (1 - parted)},
        std::clamp(1 - back, 0.0, 1.0)};
}

}  // namespace torvale
