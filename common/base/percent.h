#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace torvale {

// What the parts of a URL keep besides letters, digits and "-._~".
inline constexpr std::string_view kKeptInUserInfo = "$&+,;=";
inline constexpr std::string_view kKeptInFragment = "!$&()*+,/:;=?@";

// Writes every other byte as "%" and two upper-case digits.
std::string percent_encode(std::string_view text, std::string_view kept = {});

// The same for names and values of a query, where a space becomes "+".
std::string percent_encode_query(std::string_view text);

// The bytes that a text stands for, which need not be UTF-8. "+" stays. An escape without two
// hexadecimal digits stays too, or makes the strict form absent.
std::string percent_decode(std::string_view text);
std::optional<std::string> percent_decode_strict(std::string_view text);

}  // namespace torvale
