#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "yaml/value.h"

// What the values of a profile mean. The dialect is loose: numbers and flags may be written as
// texts, a list of one item as the item.
namespace torvale {

using Int128 = __int128;  // holds whatever a profile writes, so that ranges can be checked after

// Absent: the value can't be read as this.
std::optional<bool> to_flag(const YamlValue& value);
std::optional<Int128> to_integer(const YamlValue& value);

// The scalars of a list, or the one scalar; anything else is left out.
std::vector<std::string> to_texts(const YamlValue& value);

// False for null and for an empty text, list or mapping.
bool is_set(const YamlValue& value);

// The kind of a value as messages call it: "string", "slice", ...
std::string_view type_word(const YamlValue& value);

std::string to_string(Int128 number);

}  // namespace torvale
