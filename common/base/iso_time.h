#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// "2025-01-02T03:04:05.678Z", to the microsecond where there is a fraction.
std::string to_iso_time(std::chrono::system_clock::time_point time);

// The same, also without seconds, with a space for the "T", and with an offset such as "+08:00" for
// the "Z". Without either it counts as UTC.
std::optional<std::chrono::system_clock::time_point> parse_iso_time(std::string_view text);

}  // namespace torvale
