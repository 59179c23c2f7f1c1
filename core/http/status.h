#pragma once

#include <cstdint>
#include <string_view>

namespace torvale::http {

// The usual words for a status; empty for one that has none.
std::string_view reason_of(uint16_t status);

}  // namespace torvale::http
