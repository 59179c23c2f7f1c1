#pragma once

#include <cstdint>
#include <string_view>

#include "base/error.h"

namespace torvale {

// How version 6 shapes its traffic. Both ends must have the same.
enum class SnellMode : uint8_t { Default, Unshaped, UnsafeRaw };

// Fails for an unknown word, and for a key whose length version 6 doesn't take.
Result<SnellMode> parse_snell_mode(std::string_view psk, std::string_view word);

}  // namespace torvale
