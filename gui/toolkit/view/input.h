#pragma once

#include <cmath>
#include <string_view>

#include "toolkit/canvas/geometry.h"

namespace torvale {

// What a pointer or a key does.
struct Input {
    enum Kind { press, drag, release, cancel, wheel, key } kind;
    Point at = {};               // in the box
    double by = 0;               // wheel: down is positive
    std::string_view text = {};  // key: "Enter", "Space", "PageDown"
    double time = 0;
    Point moved = {}, speed = {};             // since the press; per second
    bool along(double Point::* axis) const {  // clearly dragged that way
        double way = std::abs(moved.*axis);
        return way > 8 && way >= std::max(std::abs(moved.x), std::abs(moved.y));
    }
};

// A press is offered to each box from the uppermost one to the root. Who says `maybe` hears how
// it goes on, until one is `sure`: the others get a `cancel`.
enum class Claim { no, maybe, sure };

}  // namespace torvale
