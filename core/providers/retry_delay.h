#pragma once

#include <algorithm>
#include <cstdint>

#include "async/loop.h"
#include "base/clock.h"

namespace torvale {

// How long to wait after so many earlier failures in a row: ten seconds, then twice as long each
// time.
inline Clock::duration retry_delay(uint32_t earlier_failures, Clock::duration most) {
    const Clock::duration first = std::min<Clock::duration>(most, std::chrono::seconds(10));
    return std::min<Clock::duration>(most, first * (int64_t(1) << std::min(earlier_failures, 26u)));
}

// For hours and days. One clock stands still while the computer sleeps, and people set the other
// one: whichever gets there first counts.
inline Task<> wait_long(Clock::duration time) {
    const auto end = Clock::now() + time;
    const auto wall_end = Clock::wall() + time;
    while (Clock::now() < end && Clock::wall() < wall_end)
        co_await sleep(std::min<Clock::duration>(end - Clock::now(), std::chrono::minutes(1)));
}

}  // namespace torvale
