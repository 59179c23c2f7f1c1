#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

#include "base/words.h"

namespace torvale {

// The value of an enumeration that is written as exactly this word.
template <class Value>
std::optional<Value> find_word(std::string_view word) {
    const auto known = words(Value());
    const auto found = std::ranges::find(known, word);
    if (found == known.end()) return {};
    return Value(found - known.begin());
}

}  // namespace torvale
