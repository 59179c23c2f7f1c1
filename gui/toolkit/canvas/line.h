#pragma once

#include <string_view>

#include "toolkit/canvas/shaping.h"

namespace torvale {

// One line of text in one style. Lines are remembered: most are painted again and again.
const Line& line_of(std::string_view text, TextStyle style);

// The same line, or its beginning and "…" where it is wider.
const Line& line_within(double width, std::string_view text, TextStyle style);

// Where the baseline is in a line of that height. In whole pixels, as browsers place it: text then
// stands equally in every row.
double baseline_in(double height, TextStyle style);

}  // namespace torvale
