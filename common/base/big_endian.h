#pragma once

#include <cstdint>
#include <span>

#include "base/bytes.h"

namespace torvale {

// The number that these bytes are, the highest one first: so protocols and files write them.
template <class Number>
constexpr Number big_endian(Bytes bytes) {
    Number number = 0;
    for (const uint8_t byte : bytes)
        number = static_cast<Number>(number << 8 | byte);
    return number;
}

// Writes as many of the number's lowest bytes as there is room for.
template <class Number>
constexpr void write_big_endian(Number number, std::span<uint8_t> out) {
    for (size_t i = out.size(); i-- > 0; number >>= 8)
        out[i] = static_cast<uint8_t>(number);
}

}  // namespace torvale
