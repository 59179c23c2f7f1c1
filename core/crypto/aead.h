#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/bytes.h"

struct evp_aead_ctx_st;

namespace torvale {

class AeadCipher;

// Encrypts and authenticates messages under one key. Make one for each key, not for each message.
// A nonce must never serve twice under the same key.
class Aead {
  public:
    enum class Kind : uint8_t {
        Aes128Gcm,
        Aes192Gcm,
        Aes256Gcm,
        ChaCha20Poly1305,
        XChaCha20Poly1305,
        Aes128GcmSiv,
        Aes256GcmSiv,
        Aes128Ccm,
        Aes256Ccm,
        ChaCha8Poly1305,
        XChaCha8Poly1305,
    };
    static constexpr size_t kTagSize = 16;

    // Of AES-256-GCM and ChaCha20-Poly1305, the one that this processor is made for.
    static Kind fastest();

    static size_t key_size(Kind kind);
    static size_t nonce_size(Kind kind);

    Aead(Kind kind, Bytes key);  // of just that size, as are the nonces
    Aead(Aead&&) noexcept;
    Aead& operator=(Aead&&) noexcept;
    ~Aead();

    // Both work in place and may run in several threads at once. `associated` is authenticated too,
    // but not part of the message.
    void seal(Bytes nonce, Bytes associated, std::span<uint8_t> text,
              std::span<uint8_t, kTagSize> tag) const;

    // False for anything but what was sealed with the same values; the text is zeroed then.
    [[nodiscard]] bool open(Bytes nonce, Bytes associated, std::span<uint8_t> text,
                            std::span<const uint8_t, kTagSize> tag) const;

    // The same for the usual case that the tag stands behind the text: in the last 16 bytes.
    void seal(Bytes nonce, Bytes associated, std::span<uint8_t> text_and_tag) const;
    [[nodiscard]] bool open(Bytes nonce, Bytes associated, std::span<uint8_t> text_and_tag) const;

    // Opens text and tag into a place of its own, which must be as long as the text.
    [[nodiscard]] bool open_into(std::span<uint8_t> out, Bytes nonce, Bytes associated,
                                 Bytes text_and_tag) const;

  private:
    std::unique_ptr<evp_aead_ctx_st, void (*)(evp_aead_ctx_st*)> context_;
    std::unique_ptr<const AeadCipher> own_;  // in its place, for the rarer kinds
};

}  // namespace torvale
