#include "base/percent.h"

#include <algorithm>

#include "base/character.h"
#include "base/hex.h"

namespace torvale {
namespace {

bool is_unreserved(char c) {
    return is_letter_or_digit(c) || c == '-' || c == '.' || c == '_' || c == '~';
}

std::optional<std::string> decode(std::string_view text, bool is_strict) {
    std::string bytes;
    bytes.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        bytes += text[i];
        if (text[i] != '%') continue;
        const int high = i + 2 < text.size() ? hex_digit(text[i + 1]) : -1;
        const int low = i + 2 < text.size() ? hex_digit(text[i + 2]) : -1;
        if (high >= 0 && low >= 0) {
            bytes.back() = static_cast<char>(high << 4 | low);
            i += 2;
        } else if (is_strict) {
            return {};
        }
    }
    return bytes;
}

}  // namespace

std::string percent_encode(std::string_view text, std::string_view kept) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string encoded;
    encoded.reserve(text.size());
    for (char c : text) {
        if (is_unreserved(c) || kept.contains(c)) {
            encoded += c;
        } else {
            const auto byte = static_cast<uint8_t>(c);
            encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        }
    }
    return encoded;
}

std::string percent_encode_query(std::string_view text) {
    std::string encoded = percent_encode(text, " ");
    std::ranges::replace(encoded, ' ', '+');
    return encoded;
}

std::string percent_decode(std::string_view text) {
    return *decode(text, false);
}

std::optional<std::string> percent_decode_strict(std::string_view text) {
    return decode(text, true);
}

}  // namespace torvale
