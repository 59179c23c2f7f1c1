#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace torvale::http {

// A moment as headers write it, such as "Sun, 06 Nov 1994 08:49:37 GMT".
std::string write_date(std::chrono::sys_seconds time);
std::string date_now();

// Reads the two older forms too.
std::optional<std::chrono::sys_seconds> read_date(std::string_view text);

}  // namespace torvale::http
