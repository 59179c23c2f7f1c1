#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

enum class Base64 : uint8_t {
    Standard,  // "+" and "/", padded with "="
    UrlSafe,   // "-" and "_", not padded
};

std::string to_base64(Bytes bytes, Base64 alphabet = Base64::Standard);

enum class Base64Form : uint8_t {
    Canonical,  // just what `to_base64` writes
    Lenient,    // padding may be there or not, and left-over bits don't matter
    Unpadded,   // no padding, and left-over bits don't matter: so keys are written
};

// White space counts as a wrong character.
Result<std::vector<uint8_t>> from_base64(std::string_view text, Base64 alphabet = Base64::Standard,
                                         Base64Form form = Base64Form::Canonical);

}  // namespace torvale
