#pragma once

#include <atomic>
#include <chrono>

namespace torvale {

// How far this machine's clock is behind the true time; 0 while nobody measures it. What proves
// itself to a peer by the time adds it.
inline constinit std::atomic<std::chrono::nanoseconds> clock_offset{std::chrono::nanoseconds(0)};

}  // namespace torvale
