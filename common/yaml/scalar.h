#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "yaml/value.h"

namespace torvale {

// What an unquoted scalar stands for beside its text: null, a flag or a number. Only forms that
// read back to the same text are numbers, so versions, codes and ids such as 1.0, 0123 and 1e3 stay
// texts; absent for them and for every other text.
std::optional<YamlValue> resolve_plain_scalar(std::string_view text);

bool is_null_scalar(std::string_view text);

// A flag, number or text as it would be written; absent for null and collections.
std::optional<std::string> scalar_text(const YamlValue& value);

}  // namespace torvale
