#pragma once

#include <algorithm>
#include <cstdint>

#include "base/clock.h"

namespace torvale {

// How long to wait after so many earlier failures in a row: ten seconds, then twice as long each
// time.
inline Clock::duration retry_delay(uint32_t earlier_failures, Clock::duration most) {
    const Clock::duration first = std::min<Clock::duration>(most, std::chrono::seconds(10));
    return std::min<Clock::duration>(most, first * (int64_t(1) << std::min(earlier_failures, 26u)));
}

}  // namespace torvale
