#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace torvale {

// Milliseconds since 1970, as all records have times.
inline uint64_t epoch_millis(std::chrono::system_clock::time_point time) {
    const auto since = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch());
    return uint64_t(std::max<int64_t>(since.count(), 0));
}

}  // namespace torvale
