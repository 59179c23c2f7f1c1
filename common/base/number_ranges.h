#pragma once

#include <compare>
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace torvale {

struct NumberRange {
    uint32_t first = 0;
    uint32_t last = 0;

    auto operator<=>(const NumberRange&) const = default;
};

// Reads "80/443/8000-8100", also with commas: at most 28 pieces. Nothing and "*" give an empty
// list, which by custom means every number. No number may be above `most`.
Result<std::vector<NumberRange>> parse_number_ranges(std::string_view text, uint32_t most);

bool contains(const std::vector<NumberRange>& ranges, uint32_t number);

}  // namespace torvale
