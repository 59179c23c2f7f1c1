#pragma once

#include <cmath>
#include <numbers>
#include <utility>

namespace torvale {

struct Spring {
    double stiffness, damping;  // of a mass of 1

    // One that swings for about so long. Without bounce it doesn't pass its target.
    static Spring lasting(double seconds, double bounce) {
        const double pace = 2 * std::numbers::pi / seconds;
        return {pace * pace, 2 * pace * (1 - bounce)};
    }
};

// Follows less and less the further it goes: never as far as `reach`.
inline double rubber_band(double offset, double reach) {
    return std::copysign(reach * (1 - 1 / (std::abs(offset) * 0.55 / reach + 1)), offset);
}

// How far something is after a part of its time, as a curve with two handles.
struct Ease {
    double x1, y1, x2, y2;

    double at(double part) const;  // 0 before the start, 1 from the end on
};

// A value on its way to a target, as a closed formula of time: it is the same however many frames
// are shown. A new target keeps the speed.
struct Motion {
    double start, from, speed, target;
    Spring spring;

    std::pair<double, double> at(double now) const;  // value and speed
};

}  // namespace torvale
