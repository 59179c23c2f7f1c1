/*
 * Decides what an unquoted scalar means, and turns values into text. Null and the flags are
 * compared with fixed spellings first; what begins with a digit or a minus then goes through the
 * number rules. An absent answer means that the scalar stays a text, so a form that fails a rule
 * is no error.
 */
#include "yaml/scalar.h"

#include <charconv>
#include <iterator>

#include "base/character.h"
#include "base/number.h"

namespace torvale {
namespace {

constexpr std::string_view kDigits = "0123456789";

bool is_whole_part(std::string_view digits) {
    // 012 fails for its leading zero, and .5 or a lone minus for having no digits here.
    if (digits.empty() || digits.find_first_not_of(kDigits) != digits.npos) return false;
    return digits == "0" || digits.front() != '0';
}

std::optional<YamlValue> resolve_number(std::string_view text) {
    const bool negative = text.starts_with('-');
    const std::string_view magnitude = text.substr(negative);
    const size_t point = magnitude.find('.');
    if (!is_whole_part(magnitude.substr(0, point))) return {};

    if (point == magnitude.npos) {
        if (negative) {
            int64_t value = 0;
            auto [end, error] = std::from_chars(text.begin(), text.end(), value);
            // -0 would be written as 0, so it stays a text, as does a number below
            // -9223372036854775808.
            if (error != std::errc{} || value == 0) return {};
            return YamlValue(value);
        }
        auto value = parse_number<uint64_t>(magnitude);
        if (!value) return {};
        return YamlValue(*value);
    }

    const std::string_view fraction = magnitude.substr(point + 1);
    // 1.50 would come back as 1.5, and 1.2.3 leaves 2.3 as its fraction: both stay texts, while
    // 1.05 is a number.
    if (fraction.empty() || fraction.back() == '0' ||
        fraction.find_first_not_of(kDigits) != fraction.npos)
        return {};
    double value = 0;
    auto [end, error] = std::from_chars(text.begin(), text.end(), value);
    if (error != std::errc{}) return {};
    return YamlValue(value);
}

// The shortest form that reads back to the same number, without an exponent.
std::string number_text(double value) {
    // Without an exponent the largest double has 309 digits and the smallest takes about 325
    // characters, so the buffer is long enough and the error isn't looked at. 100.0 comes out as
    // 100.
    char buffer[400];
    auto [end, error] = std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed);
    return {buffer, end};
}

}  // namespace

bool is_null_scalar(std::string_view text) {
    return text.empty() || text == "~" || text == "null" || text == "Null" || text == "NULL";
}

std::optional<YamlValue> resolve_plain_scalar(std::string_view text) {
    if (is_null_scalar(text)) return YamlValue();
    if (text == "true" || text == "True" || text == "TRUE") return YamlValue(true);
    if (text == "false" || text == "False" || text == "FALSE") return YamlValue(false);
    // front() needs a character; the empty text has already left as null.
    if (text.front() == '-' || is_digit(text.front())) return resolve_number(text);
    return {};
}

std::optional<std::string> scalar_text(const YamlValue& value) {
    struct {
        std::optional<std::string> operator()(std::monostate) { return {}; }
        // The spelling isn't kept: a flag read from True is written as true.
        std::optional<std::string> operator()(bool flag) { return flag ? "true" : "false"; }
        std::optional<std::string> operator()(uint64_t number) { return std::to_string(number); }
        std::optional<std::string> operator()(int64_t number) { return std::to_string(number); }
        std::optional<std::string> operator()(double number) { return number_text(number); }
        std::optional<std::string> operator()(const std::string& text) { return text; }
        std::optional<std::string> operator()(const std::shared_ptr<const YamlSequence>&) {
            return {};
        }
        std::optional<std::string> operator()(const std::shared_ptr<const YamlMapping>&) {
            return {};
        }
    } to_text;
    return std::visit(to_text, value.content());
}

}  // namespace torvale
