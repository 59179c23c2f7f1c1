#pragma once

#include <cstdint>

namespace torvale::netstack {

// Microseconds on the stack's own clock.
using Time = uint64_t;
inline constexpr Time kNever = ~Time{0};
inline constexpr Time kMillisecond = 1000;
inline constexpr Time kSecond = 1000 * kMillisecond;

}  // namespace torvale::netstack
