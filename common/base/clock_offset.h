#pragma once

#include <atomic>
#include <chrono>

#include "base/clock.h"

namespace torvale {

// How far this machine's clock is behind the true time; 0 while nobody measures it.
inline constinit std::atomic<std::chrono::nanoseconds> clock_offset{std::chrono::nanoseconds(0)};

// For whatever is proved to a peer, or by one, with the time.
inline std::chrono::system_clock::time_point true_time() {
    return Clock::wall() +
           std::chrono::duration_cast<std::chrono::system_clock::duration>(clock_offset.load());
}

}  // namespace torvale
