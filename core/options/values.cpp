#include "options/values.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

constexpr Int128 kMax = static_cast<Int128>(~static_cast<unsigned __int128>(0) >> 1);
constexpr Int128 kMin = -kMax - 1;

std::optional<Int128> truncate(double number) {
    constexpr double kLimit = 0x1p127;
    if (std::isnan(number)) return 0;
    if (number >= kLimit) return kMax;
    if (number < -kLimit) return kMin;
    return static_cast<Int128>(number);
}

// "0x1F", "0b11", "0o17", "017" or "1_000", with a sign if wanted.
std::optional<Int128> parse_integer(std::string_view text) {
    text = trim(text);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    std::string digits = to_lower(text);

    int base = 10;
    if (digits.size() >= 2 && digits[0] == '0') {
        const char letter = digits[1];
        base = letter == 'x' ? 16 : letter == 'b' ? 2 : 8;
        digits.erase(0, letter == 'x' || letter == 'b' || letter == 'o' ? 2 : 1);
    }
    if (digits.empty() || digits.front() == '_' || digits.back() == '_' ||
        digits.find("__") != digits.npos)
        return {};

    Int128 value = 0;
    for (char c : digits) {
        if (c == '_') continue;
        const int digit = c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : 99;
        if (digit >= base || __builtin_mul_overflow(value, base, &value) ||
            __builtin_sub_overflow(value, digit, &value))  // downwards reaches the lowest one too
            return {};
    }
    if (negative) return value;
    if (value == kMin) return {};
    return -value;
}

}  // namespace

std::optional<bool> to_flag(const YamlValue& value) {
    if (auto* text = value.text()) {
        const std::string word = to_lower(trim(*text));
        for (std::string_view no : {"", "0", "f", "n", "no", "off", "false"})
            if (word == no) return false;
        for (std::string_view yes : {"1", "t", "y", "on", "yes", "true"})
            if (word == yes) return true;
        return {};
    }
    if (auto* flag = std::get_if<bool>(&value.content())) return *flag;
    if (auto* number = std::get_if<double>(&value.content())) return *number != 0;
    if (auto number = to_integer(value)) return *number != 0;
    return {};
}

std::optional<Int128> to_integer(const YamlValue& value) {
    if (auto* text = value.text()) return parse_integer(*text);
    if (auto* number = std::get_if<uint64_t>(&value.content())) return *number;
    if (auto* number = std::get_if<int64_t>(&value.content())) return *number;
    if (auto* number = std::get_if<double>(&value.content())) return truncate(*number);
    return {};
}

std::vector<std::string> to_texts(const YamlValue& value) {
    std::vector<std::string> texts;
    auto add = [&](const YamlValue& item) {
        if (auto text = scalar_text(item)) texts.push_back(std::move(*text));
    };
    if (auto* items = value.sequence()) {
        std::ranges::for_each(*items, add);
    } else {
        add(value);
    }
    return texts;
}

bool is_set(const YamlValue& value) {
    if (auto* text = value.text()) return !text->empty();
    if (auto* items = value.sequence()) return !items->empty();
    if (auto* entries = value.mapping()) return !entries->empty();
    return !value.is_null();
}

std::string_view type_word(const YamlValue& value) {
    constexpr std::string_view kWords[] = {"nil",     "bool",   "int",   "int",
                                           "float64", "string", "slice", "map"};
    return kWords[value.content().index()];
}

std::string to_string(Int128 number) {
    return fmt::format("{}", number);
}

}  // namespace torvale
