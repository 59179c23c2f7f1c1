#pragma once

#include <span>

#include "base/bytes.h"
#include "crypto/secret.h"

namespace torvale {

// BLAKE3 as protocols use it for keys and identities. It is made for short input: a plain and
// portable implementation, a fraction as fast as the hash can be.
Secret<32> blake3(Bytes data);

// A key out of another one, in the hash's mode for that; `context` says what it is for. Gives at
// most 64 bytes.
void blake3_derive_key(Bytes context, Bytes key, std::span<uint8_t> out);

}  // namespace torvale
