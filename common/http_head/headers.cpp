#include "http_head/headers.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace torvale::http {
namespace {

constexpr std::string_view kBlanks = "\t\n\f\r ";

constexpr auto kOfTokens = [] {
    std::array<bool, 256> is_there{};
    for (int c = '0'; c <= 'z'; ++c)
        is_there[size_t(c)] = c <= '9' || (c >= 'A' && c <= 'Z') || c >= 'a';
    for (const char c : std::string_view("!#$%&'*+-.^_`|~"))
        is_there[uint8_t(c)] = true;
    return is_there;
}();

}  // namespace

std::optional<std::string_view> Headers::find(std::string_view name) const {
    for (const Field field : *this)
        if (equal_ignoring_case(field.name, name)) return field.value;
    return {};
}

size_t Headers::count(std::string_view name) const {
    size_t count = 0;
    for (const Field field : *this)
        count += equal_ignoring_case(field.name, name);
    return count;
}

bool Headers::has_token(std::string_view name, std::string_view token) const {
    for (const Field field : *this)
        if (equal_ignoring_case(field.name, name))
            for (const std::string_view item : Split(field.value, ','))
                if (equal_ignoring_case(trim(item, kBlanks), token)) return true;
    return false;
}

void Headers::add(std::string_view name, std::string_view value) {
    const size_t start = text_.size();
    text_.append(name).append(value);
    places_.push_back({uint32_t(start), uint32_t(start + name.size()),
                       uint32_t(start + name.size() + value.size())});
}

void Headers::remove(std::string_view name) {
    std::erase_if(places_,
                  [&](const Place& place) { return equal_ignoring_case(at(place).name, name); });
}

void Headers::set(std::string_view name, std::string_view value) {
    const auto is_of_name = [&](const Place& place) {
        return equal_ignoring_case(at(place).name, name);
    };
    const size_t first = size_t(std::ranges::find_if(places_, is_of_name) - places_.begin());
    add(name, value);
    std::swap(places_[first], places_.back());
    places_.erase(std::remove_if(places_.begin() + ptrdiff_t(first) + 1, places_.end(), is_of_name),
                  places_.end());
}

void Headers::write_to(std::string& head) const {
    for (const Field field : *this)
        head.append(field.name).append(": ").append(field.value).append("\r\n");
}

bool is_token(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return kOfTokens[uint8_t(c)]; });
}

bool is_field_value(std::string_view text) {
    return std::ranges::all_of(
        text, [](char c) { return c == '\t' || (uint8_t(c) >= 0x20 && c != 0x7f); });
}

Result<> check(const Headers& headers) {
    for (const auto [name, value] : headers)
        if (!is_token(name) || !is_field_value(value))
            return fail(ErrorKind::InvalidInput, "invalid HTTP header " + quote(name));
    return {};
}

std::string canonical_name(std::string_view name) {
    std::string result = to_lower(name);
    for (size_t i = 0; i < result.size(); ++i)
        if ((i == 0 || result[i - 1] == '-') && result[i] >= 'a' && result[i] <= 'z')
            result[i] = char(result[i] - 32);
    return result;
}

}  // namespace torvale::http
