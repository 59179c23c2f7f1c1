#pragma once

#include <cstddef>
#include <string_view>

namespace torvale {

// An enumeration whose values are written as words has a function beside it that lists them, in
// the order of the values:
//
//     constexpr std::array<std::string_view, 2> words(Network) {
//         return {"tcp", "udp"};
//     }
template <class Value>
constexpr std::string_view word_of(Value value) {
    return words(value)[static_cast<size_t>(value)];
}

}  // namespace torvale
