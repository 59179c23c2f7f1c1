#pragma once

#include <array>
#include <memory>
#include <span>

#include "base/bytes.h"
#include "crypto/aead.h"

namespace torvale {

// For the files of this folder: what `Aead` uses where the cryptographic library lacks a cipher, or
// a part of it.
class AeadCipher {
  public:
    using Tag = std::array<uint8_t, Aead::kTagSize>;

    virtual ~AeadCipher() = default;

    virtual void seal(Bytes nonce, Bytes associated, std::span<uint8_t> text,
                      std::span<uint8_t, Aead::kTagSize> tag) const = 0;

    // May leave anything in the text where it fails.
    virtual bool open(Bytes nonce, Bytes associated, std::span<uint8_t> text,
                      std::span<const uint8_t, Aead::kTagSize> tag) const = 0;
};

std::unique_ptr<const AeadCipher> make_aes_ccm(Bytes key);
std::unique_ptr<const AeadCipher> make_aes_gcm_siv(Bytes key);

// With nonces of 12 bytes, or of 24.
std::unique_ptr<const AeadCipher> make_chacha8(Bytes key);

}  // namespace torvale
