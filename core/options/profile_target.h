#pragma once

#include <cstdint>

namespace torvale {

// Whose core a profile is read for. Android apps can't listen on ports below 1024 and choose
// themselves what the device captures.
enum class ProfileTarget : uint8_t { Desktop, Android };

}  // namespace torvale
