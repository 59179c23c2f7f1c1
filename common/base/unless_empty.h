#pragma once

#include <optional>

namespace torvale {

// For texts and lists that are left out where they are empty.
template <class Value>
std::optional<Value> unless_empty(Value value) {
    if (value.empty()) return {};
    return value;
}

}  // namespace torvale
