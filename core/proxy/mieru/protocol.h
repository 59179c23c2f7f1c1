#pragma once

#include <cstdint>

namespace torvale::mieru {

// What a client asks for at the beginning of each session, in the manner of SOCKS 5.
enum class Command : uint8_t { Connect = 1, Datagrams = 3 };

inline constexpr uint8_t kVersion = 5;

}  // namespace torvale::mieru
