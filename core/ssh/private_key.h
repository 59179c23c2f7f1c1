#pragma once

#include <openssl/evp.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale::ssh {

// What a client proves itself with.
class PrivateKey {
  public:
    // Reads the text of a key file in any of the usual forms. An empty passphrase is none.
    static Result<std::shared_ptr<const PrivateKey>> read(std::string_view text,
                                                          std::string_view passphrase);

    explicit PrivateKey(bssl::UniquePtr<EVP_PKEY> key);

    // The ways to sign, the best one first.
    const std::vector<std::string>& methods() const { return methods_; }
    const std::vector<uint8_t>& public_key() const { return public_key_; }

    Result<std::vector<uint8_t>> sign(Bytes data, std::string_view method) const;

  private:
    const bssl::UniquePtr<EVP_PKEY> key_;
    std::vector<std::string> methods_;
    std::vector<uint8_t> public_key_;
};

}  // namespace torvale::ssh
