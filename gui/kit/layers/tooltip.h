#pragma once

#include <optional>
#include <string>

#include "toolkit/view/view.h"

namespace torvale {

// Says what something is while the pointer is over it.
struct Tooltip {
    std::string text;
    View child;
    void hover(Box& box, std::optional<Point> at) const;
};

}  // namespace torvale
