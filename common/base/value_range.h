#pragma once

#include <cstdint>
#include <string_view>

#include "base/error.h"

namespace torvale {

// What settings such as "100-1000" allow, both ends included; low <= high.
struct ValueRange {
    uint64_t low = 0;
    uint64_t high = 0;

    bool operator==(const ValueRange&) const = default;
};

// One number is a range of itself, nothing but white space the fallback.
Result<ValueRange> parse_value_range(std::string_view text, ValueRange fallback);

}  // namespace torvale
