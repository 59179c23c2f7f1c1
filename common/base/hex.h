#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

// The value of one hexadecimal digit of either case, or -1.
constexpr int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

std::string to_hex(Bytes bytes);  // lower case

// Nothing but pairs of digits. The error says what is wrong, and where.
Result<std::vector<uint8_t>> from_hex(std::string_view digits);

// Fills `out`; false unless the text is exactly its bytes.
bool from_hex(std::string_view digits, std::span<uint8_t> out);

}  // namespace torvale
