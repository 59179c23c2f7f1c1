#pragma once

#include <cstdint>
#include <memory>

#include "base/error.h"
#include "tls/certified_key.h"

namespace torvale {

enum class SelfSignedFor : uint8_t {
    Quic,     // RSA, which every client of these protocols knows
    Jls,      // P-256
    Reality,  // Ed25519, valid in the year 1
};

enum class KeyKind : uint8_t { Rsa, P256, Ed25519 };

// Null when the library has no memory. An RSA key of 2048 bits takes up to half a second.
PrivateKey make_private_key(KeyKind kind);

// A certificate that says nothing about its owner, with a new key.
Result<std::shared_ptr<const CertifiedKey>> make_self_signed(SelfSignedFor use);

// The same for a key that is there already, for a day from now.
Result<std::shared_ptr<const CertifiedKey>> certify_itself(PrivateKey key);

}  // namespace torvale
