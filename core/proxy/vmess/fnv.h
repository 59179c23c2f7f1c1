/*
 * Computes the 32-bit FNV-1a hash, the checksum in VMess heads and feedback chunks.
 */
#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace torvale::vmess {

constexpr uint32_t fnv1a(Bytes data) {
    uint32_t hash = 0x811c9dc5;
    for (const uint8_t byte : data)
        hash = (hash ^ byte) * 0x01000193;
    return hash;
}

}  // namespace torvale::vmess
