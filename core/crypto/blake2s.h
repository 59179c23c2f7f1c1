#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

#include "base/bytes.h"
#include "crypto/secret.h"

namespace torvale {

// BLAKE2s (RFC 7693), made for short input: for protocols whose keys come from it. All take the
// data in pieces, as if they stood behind each other.
using Blake2sDigest = Secret<32>;

Blake2sDigest blake2s(std::initializer_list<Bytes> data);
Blake2sDigest blake2s_hmac(Bytes key, std::initializer_list<Bytes> data);

// The hash's own mode for that, with a key of at most 32 bytes.
std::array<uint8_t, 16> blake2s_mac(Bytes key, std::initializer_list<Bytes> data);

}  // namespace torvale
