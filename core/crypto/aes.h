#pragma once

#include <openssl/aes.h>

#include <cstdint>
#include <span>

#include "base/bytes.h"

namespace torvale {

// AES on one block alone, with a key of 16, 24 or 32 bytes. This is no way to encrypt messages: it
// is for protocols that mask a header with it.
class AesBlockCipher {
  public:
    explicit AesBlockCipher(Bytes key);
    ~AesBlockCipher();

    void encrypt(std::span<uint8_t, 16> block) const;

  private:
    AES_KEY key_;
};

}  // namespace torvale
