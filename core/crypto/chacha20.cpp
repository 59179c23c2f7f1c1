/*
 * Masks or unmasks text in place with the library's ChaCha20, its block counter starting at 0.
 */
#include "crypto/chacha20.h"

#include <openssl/chacha.h>

namespace torvale {

void chacha20(std::span<const uint8_t, 32> key, std::span<const uint8_t, 12> nonce,
              std::span<uint8_t> text) {
    CRYPTO_chacha_20(text.data(), text.data(), text.size(), key.data(), nonce.data(), 0);
}

}  // namespace torvale
