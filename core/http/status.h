#pragma once

#include <cstdint>
#include <string_view>

#include "base/error.h"

namespace torvale::http {

// The usual words for a status; empty for one that has none.
std::string_view reason_of(uint16_t status);

// What comes with any other status than a success isn't what was asked for.
Result<> expect_success(uint16_t status);

}  // namespace torvale::http
