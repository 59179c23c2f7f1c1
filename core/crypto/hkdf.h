#pragma once

#include <span>
#include <string_view>

#include "crypto/hash.h"

namespace torvale {

// HKDF (RFC 5869): keys out of a shared secret. `info` tells apart the keys of one secret.
Digest hkdf_extract(Hash hash, Bytes salt, Bytes secret);
void hkdf_expand(Hash hash, Bytes extracted, Bytes info, std::span<uint8_t> out);
void hkdf(Hash hash, Bytes salt, Bytes secret, Bytes info, std::span<uint8_t> out);

// The form of TLS 1.3 and QUIC (RFC 8446, 7.1); the label comes without its "tls13 ".
void hkdf_expand_label(Hash hash, Bytes secret, std::string_view label, Bytes context,
                       std::span<uint8_t> out);

}  // namespace torvale
