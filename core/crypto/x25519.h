#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "crypto/secret.h"

namespace torvale {

using X25519PublicKey = std::array<uint8_t, 32>;

// One side of a key agreement: two sides that exchange their public keys get the same secret.
class X25519PrivateKey {
  public:
    static X25519PrivateKey generate();
    explicit X25519PrivateKey(std::span<const uint8_t, 32> bytes);

    X25519PublicKey public_key() const;

    // Hash it before use. Absent for the few public keys that give the same secret to everybody.
    std::optional<Secret<32>> agree(const X25519PublicKey& peer) const;

    Bytes bytes() const { return bytes_; }

  private:
    Secret<32> bytes_;
};

}  // namespace torvale
