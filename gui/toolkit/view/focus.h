#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "toolkit/canvas/geometry.h"

namespace torvale {

// Which of the areas an arrow key leads to: the nearest one that way beside `from`. To the left and
// right also one that is a little higher or lower.
std::optional<size_t> next_that_way(std::string_view arrow, Rect from,
                                    const std::vector<Rect>& areas);

}  // namespace torvale
