#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "crypto/secret.h"

struct ec_key_st;

namespace torvale {

using P256PublicKey = std::array<uint8_t, 65>;  // an uncompressed point

// As `X25519PrivateKey`, on the curve that older servers know.
class P256PrivateKey {
  public:
    static P256PrivateKey generate();

    P256PublicKey public_key() const;
    std::optional<Secret<32>> agree(const P256PublicKey& peer) const;  // absent: that is no point

  private:
    using Key = std::unique_ptr<ec_key_st, void (*)(ec_key_st*)>;
    explicit P256PrivateKey(Key key) : key_(std::move(key)) {}

    Key key_;
};

}  // namespace torvale
