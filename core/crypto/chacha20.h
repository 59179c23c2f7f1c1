#pragma once

#include <cstdint>
#include <span>

#include "base/bytes.h"

namespace torvale {

// The bare stream cipher (RFC 8439), from its first block on: the same to encrypt and to decrypt.
// This is no way to encrypt messages: it is for protocols that mask a header with it.
void chacha20(std::span<const uint8_t, 32> key, std::span<const uint8_t, 12> nonce,
              std::span<uint8_t> text);

}  // namespace torvale
