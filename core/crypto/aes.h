#pragma once

#include <openssl/aes.h>

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "crypto/secret.h"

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

// Undoes what that one does.
class AesBlockDecipher {
  public:
    explicit AesBlockDecipher(Bytes key);
    AesBlockDecipher(const AesBlockDecipher&) = default;
    ~AesBlockDecipher();

    void decrypt(std::span<uint8_t, 16> block) const;

  private:
    AES_KEY key_;
};

// AES in the feedback mode of 128 bits: a stream of any length, in pieces of any length. Nothing
// shows whether somebody has changed it.
class AesFeedbackCipher {
  public:
    AesFeedbackCipher(Bytes key, std::span<const uint8_t, 16> start);
    AesFeedbackCipher(const AesFeedbackCipher&) = default;
    AesFeedbackCipher& operator=(const AesFeedbackCipher&) = default;
    ~AesFeedbackCipher();

    // One object serves one direction, and does only one of the two.
    void encrypt(std::span<uint8_t> text);
    void decrypt(std::span<uint8_t> text);

  private:
    AES_KEY key_;
    Secret<16> feedback_;
    int used_ = 0;  // of the feedback's bytes
};

// AES in counter mode: an endless row of secret bytes, which go on from call to call.
class AesCounterCipher {
  public:
    AesCounterCipher(Bytes key, std::span<const uint8_t, 16> start);
    AesCounterCipher(const AesCounterCipher&) = default;
    ~AesCounterCipher();

    void apply(std::span<uint8_t> text);  // the same to encrypt and to decrypt

  private:
    AES_KEY key_;
    std::array<uint8_t, 16> counter_;
    Secret<16> block_;
    unsigned used_ = 0;  // of the block
};

}  // namespace torvale
