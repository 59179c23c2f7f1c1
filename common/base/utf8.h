#pragma once

#include <string>
#include <string_view>

namespace torvale {

// How many bytes at the front are whole, valid UTF-8 characters.
size_t valid_utf8_length(std::string_view bytes);

inline bool is_utf8(std::string_view bytes) {
    return valid_utf8_length(bytes) == bytes.size();
}

// The text with U+FFFD in place of everything that isn't UTF-8: one for each sequence that is cut
// short, one for each other byte.
std::string repair_utf8(std::string bytes);

// The text behind the mark that some editors put in front of UTF-8.
inline std::string_view skip_byte_order_mark(std::string_view text) {
    constexpr std::string_view kMark = "\xEF\xBB\xBF";
    return text.substr(text.starts_with(kMark) ? kMark.size() : 0);
}

void append_utf8(std::string& text, char32_t character);

// Lower case in the sense of Unicode, for texts that may be written in any script.
std::string to_lower_utf8(std::string_view text);

}  // namespace torvale
