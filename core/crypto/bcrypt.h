#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "base/bytes.h"

namespace torvale {

// Fills the key with what OpenSSH's key files make of a passphrase. A round takes some milliseconds
// for each 32 bytes of the key.
void derive_bcrypt_key(std::string_view passphrase, Bytes salt, uint32_t rounds,
                       std::span<uint8_t> key);

}  // namespace torvale
