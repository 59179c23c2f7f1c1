#pragma once

#include <openssl/aes.h>

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "crypto/secret.h"

namespace torvale {

// What AES works with in place of a key of 16, 24 or 32 bytes. It is wiped when it goes away.
struct AesKey : AES_KEY {
    enum class Use : uint8_t { Encrypt, Decrypt };

    explicit AesKey(Bytes key, Use use = Use::Encrypt);
    AesKey(const AesKey&) = default;
    AesKey& operator=(const AesKey&) = default;
    ~AesKey() { wipe({reinterpret_cast<uint8_t*>(this), sizeof *this}); }
};

// AES on one block alone. This is no way to encrypt messages: it is for protocols that mask a
// header with it.
class AesBlockCipher {
  public:
    explicit AesBlockCipher(Bytes key) : key_(key) {}

    void encrypt(std::span<uint8_t, 16> block) const;

  private:
    AesKey key_;
};

// Undoes what that one does.
class AesBlockDecipher {
  public:
    explicit AesBlockDecipher(Bytes key) : key_(key, AesKey::Use::Decrypt) {}

    void decrypt(std::span<uint8_t, 16> block) const;

  private:
    AesKey key_;
};

// AES in the feedback mode of 128 bits: a stream of any length, in pieces of any length. Nothing
// shows whether somebody has changed it.
class AesFeedbackCipher {
  public:
    AesFeedbackCipher(Bytes key, std::span<const uint8_t, 16> start);

    // One object serves one direction, and does only one of the two.
    void encrypt(std::span<uint8_t> text);
    void decrypt(std::span<uint8_t> text);

  private:
    AesKey key_;
    Secret<16> feedback_;
    int used_ = 0;  // of the feedback's bytes
};

// AES in the mode that chains blocks: whole blocks only, in place. Nothing shows whether somebody
// has changed them.
class AesChainCipher {
  public:
    explicit AesChainCipher(Bytes key) : encrypting_(key), decrypting_(key, AesKey::Use::Decrypt) {}

    void encrypt(std::span<const uint8_t, 16> start, std::span<uint8_t> blocks) const;
    void decrypt(std::span<const uint8_t, 16> start, std::span<uint8_t> blocks) const;

  private:
    AesKey encrypting_;
    AesKey decrypting_;
};

// AES in counter mode: an endless row of secret bytes, which go on from call to call.
class AesCounterCipher {
  public:
    AesCounterCipher(Bytes key, std::span<const uint8_t, 16> start);

    void apply(std::span<uint8_t> text);  // the same to encrypt and to decrypt

  private:
    AesKey key_;
    std::array<uint8_t, 16> counter_;
    Secret<16> block_;
    unsigned used_ = 0;  // of the block
};

}  // namespace torvale
