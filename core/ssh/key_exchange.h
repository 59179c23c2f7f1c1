#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "crypto/hash.h"

namespace torvale::ssh {

// The client's side of one agreement on a secret.
class KeyExchange {
  public:
    static std::span<const std::string_view> methods();  // in the order of preference
    static std::unique_ptr<KeyExchange> begin(std::string_view method);  // one of those

    virtual ~KeyExchange() = default;

    Hash hash() const { return hash_; }

    // What the server gets to see.
    const std::vector<uint8_t>& offer() const { return offer_; }

    // The secret as hashes take it in, with its length. Wipe it after use.
    virtual Result<std::vector<uint8_t>> agree(Bytes answer) const = 0;

  protected:
    KeyExchange(Hash hash, std::vector<uint8_t> offer) : hash_(hash), offer_(std::move(offer)) {}

  private:
    const Hash hash_;
    const std::vector<uint8_t> offer_;
};

}  // namespace torvale::ssh
