#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "crypto/aes.h"
#include "crypto/secret.h"

// What protocols were made of before ciphers also showed whether somebody has changed the text.
// Only for those that are still spoken so.
namespace torvale {

// ChaCha20 as an endless row of secret bytes, which go on from call to call. The nonce has 12 bytes
// as in RFC 8439, or 8 as at first, or 24.
class ChaChaCipher {
  public:
    ChaChaCipher(Bytes key, Bytes nonce);

    void apply(std::span<uint8_t> text);  // the same to encrypt and to decrypt

  private:
    void apply_blocks(std::span<uint8_t> text);  // begins with a fresh one

    Secret<32> key_;
    std::array<uint8_t, 12> nonce_{};  // with the counter's upper half in front where that is long
    uint32_t counter_ = 0;
    const bool has_long_counter_;
    Secret<64> block_;
    size_t left_ = 0;  // of the block
};

class Rc4Cipher {
  public:
    explicit Rc4Cipher(Bytes key);

    void apply(std::span<uint8_t> text);

  private:
    Secret<256> places_;
    uint8_t i_ = 0, j_ = 0;
};

// Any of them, for one direction of a stream.
class StreamCipher {
  public:
    enum class Kind : uint8_t { Rc4Md5, AesCounter, AesFeedback, ChaCha };

    struct Method {
        std::string_view name;
        Kind kind;
        uint8_t key_size;
        uint8_t nonce_size;
    };

    static const Method* find(std::string_view name);  // null: there is none

    StreamCipher(const Method& method, Bytes key, Bytes nonce);

    void encrypt(std::span<uint8_t> text);
    void decrypt(std::span<uint8_t> text);

  private:
    std::variant<Rc4Cipher, AesCounterCipher, AesFeedbackCipher, ChaChaCipher> cipher_;
};

// The key that stands for a password where nothing better was agreed on.
std::vector<uint8_t> key_of_password(std::string_view password, size_t size);

}  // namespace torvale
