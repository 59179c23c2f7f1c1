#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <limits>

// Single values as records have them.
namespace torvale {

// Milliseconds since 1970.
inline uint64_t epoch_millis(std::chrono::system_clock::time_point time) {
    const auto since = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch());
    return uint64_t(std::max<int64_t>(since.count(), 0));
}

// Counts of bytes that clients can read as signed numbers.
inline int64_t bounded(uint64_t bytes) {
    return int64_t(std::min<uint64_t>(bytes, std::numeric_limits<int64_t>::max()));
}

// What a delay test may take. More than a day would only overflow the clock.
inline std::chrono::milliseconds test_limit(uint64_t millis) {
    constexpr uint64_t kLongest = 24 * 3'600'000;
    return std::chrono::milliseconds(std::min(millis, kLongest));
}

}  // namespace torvale
