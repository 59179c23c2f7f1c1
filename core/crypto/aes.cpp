#include "crypto/aes.h"

#include "crypto/library.h"

namespace torvale {

AesBlockCipher::AesBlockCipher(Bytes key) {
    const auto bits = static_cast<unsigned>(8 * key.size());
    must_succeed(AES_set_encrypt_key(key.data(), bits, &key_) == 0);
}

AesBlockCipher::~AesBlockCipher() {
    wipe({reinterpret_cast<uint8_t*>(&key_), sizeof key_});
}

void AesBlockCipher::encrypt(std::span<uint8_t, 16> block) const {
    AES_encrypt(block.data(), block.data(), &key_);
}

}  // namespace torvale
