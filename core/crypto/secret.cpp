/*
 * Hands wiping and comparing to the library, whose functions neither get optimized away nor stop
 * early.
 */
#include "crypto/secret.h"

#include <openssl/mem.h>

namespace torvale {

void wipe(std::span<uint8_t> bytes) {
    OPENSSL_cleanse(bytes.data(), bytes.size());
}

bool is_equal_secret(Bytes a, Bytes b) {
    // Different lengths are told at once, so a length must not be a secret.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace torvale
