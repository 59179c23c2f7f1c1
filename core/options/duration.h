#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace torvale {

// A duration from a setting. Absurdly long ones end at a hundred years, so that a time can be added
// without overflow.
template <class Duration>
Duration to_duration(uint64_t count) {
    constexpr auto kMost = std::chrono::duration_cast<Duration>(std::chrono::years(100));
    return Duration(std::min<uint64_t>(count, kMost.count()));
}

}  // namespace torvale
