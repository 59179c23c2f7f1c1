#include "base/hex.h"

#include <fmt/format.h>

namespace torvale {
namespace {

// The position of the first character that is no digit, or npos.
size_t decode(std::string_view digits, std::span<uint8_t> out) {
    for (size_t i = 0; i < digits.size(); ++i) {
        const int value = hex_digit(digits[i]);
        if (value < 0) return i;
        out[i / 2] = static_cast<uint8_t>(out[i / 2] << 4 | value);
    }
    return digits.npos;
}

}  // namespace

std::string to_hex(Bytes bytes) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    text.reserve(2 * bytes.size());
    for (uint8_t byte : bytes) {
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

Result<std::vector<uint8_t>> from_hex(std::string_view digits) {
    if (digits.size() % 2 != 0) return fail(ErrorKind::InvalidData, "Odd number of digits");
    std::vector<uint8_t> bytes(digits.size() / 2);
    const size_t wrong = decode(digits, bytes);
    if (wrong == digits.npos) return bytes;
    size_t end = wrong + 1;
    while (end < digits.size() && (digits[end] & 0xc0) == 0x80)
        ++end;
    return fail(ErrorKind::InvalidData, fmt::format("Invalid character '{}' at position {}",
                                                    digits.substr(wrong, end - wrong), wrong));
}

bool from_hex(std::string_view digits, std::span<uint8_t> out) {
    return digits.size() == 2 * out.size() && decode(digits, out) == digits.npos;
}

}  // namespace torvale
