#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

namespace torvale {

// The value of a text of nothing but digits, which a "-" may lead where the type has a sign; absent
// for any other text and beyond the type's range.
template <std::integral T>
std::optional<T> parse_number(std::string_view digits, int base = 10) {
    T value{};
    const char* end = digits.data() + digits.size();
    auto [stop, error] = std::from_chars(digits.data(), end, value, base);
    if (error != std::errc{} || stop != end) return {};
    return value;
}

// The same, but one "+" may lead the digits: so are most numbers read that people write.
template <std::integral T>
std::optional<T> parse_written_number(std::string_view text) {
    if (text.starts_with("+-")) return {};
    if (text.starts_with('+')) text.remove_prefix(1);
    return parse_number<T>(text);
}

}  // namespace torvale
