#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "texts/text.h"

namespace torvale {

// In the computer's time zone: "03/07/2025, 09:05" or "2025/03/07 09:05".
std::string format_time(std::chrono::system_clock::time_point time, Language in);

// "1.5 MB", "1,024.0 GB": in the largest unit that it reaches, but no less than megabytes.
std::string format_bytes(int64_t bytes);

// A paragraph whose lines were broken for a wide page: one that was full goes on in the next,
// unless that begins something, such as "2. " or "License: ". A point alone stands for an empty
// line.
std::string join_lines(std::string_view paragraph);

}  // namespace torvale
