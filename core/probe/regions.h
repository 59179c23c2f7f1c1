#pragma once

#include <string>
#include <string_view>

namespace torvale {

// The two letters of a region or country that is told by two letters or three; else empty.
std::string read_region(std::string_view text);

}  // namespace torvale
