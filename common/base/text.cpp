#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace torvale {
namespace {

// Looking for these bytes at either end of a text finds whole characters only: so UTF-8 is made.
constexpr std::string_view kSpaces[] = {
    " ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085", "\u00A0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
    "\u2009", "\u200A", "\u2028", "\u2029", "\u202F", "\u205F", "\u3000"};

size_t length_of_space(auto is_there) {
    const auto* space = std::ranges::find_if(kSpaces, is_there);
    return space == std::end(kSpaces) ? 0 : space->size();
}

// Escapes control characters, also those that UTF-8 writes in two bytes, and the characters `also`.
std::string escape(std::string_view text, std::string_view also) {
    std::string escaped;
    escaped.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        auto byte = static_cast<unsigned char>(text[i]);
        const bool is_c1 =
            byte == 0xC2 && i + 1 < text.size() && static_cast<unsigned char>(text[i + 1]) < 0xA0;
        if (is_c1) byte = static_cast<unsigned char>(text[++i]);
        if (also.contains(text[i])) {
            escaped.append("\\").push_back(text[i]);
        } else if (byte == '\t' || byte == '\n' || byte == '\r') {
            escaped += byte == '\t' ? "\\t" : byte == '\n' ? "\\n" : "\\r";
        } else if (byte < 0x20 || byte == 0x7F || is_c1) {
            escaped += fmt::format("\\x{:02x}", byte);
        } else {
            escaped += text[i];
        }
    }
    return escaped;
}

}  // namespace

std::string to_lower(std::string_view text) {
    std::string lower(text);
    for (char& c : lower)
        c = to_lower(c);
    return lower;
}

std::string to_upper(std::string_view text) {
    std::string upper(text);
    for (char& c : upper)
        if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
    return upper;
}

bool equal_ignoring_case(std::string_view a, std::string_view b) {
    return std::ranges::equal(
        a, b, {}, [](char c) { return to_lower(c); }, [](char c) { return to_lower(c); });
}

bool is_ascii(std::string_view text) {
    return std::ranges::none_of(text, [](char c) { return c & 0x80; });
}

std::string_view trim(std::string_view text) {
    while (size_t length = length_of_space([&](auto space) { return text.starts_with(space); }))
        text.remove_prefix(length);
    while (size_t length = length_of_space([&](auto space) { return text.ends_with(space); }))
        text.remove_suffix(length);
    return text;
}

std::string_view trim(std::string_view text, std::string_view unwanted) {
    text.remove_prefix(std::min(text.find_first_not_of(unwanted), text.size()));
    return text.substr(0, text.find_last_not_of(unwanted) + 1);
}

std::string quote(std::string_view text) {
    return "\"" + escape(text, "\"\\") + "\"";
}

std::string escape_controls(std::string_view text) {
    return escape(text, "");
}

}  // namespace torvale
