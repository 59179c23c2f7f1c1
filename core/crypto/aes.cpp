#include "crypto/aes.h"

#include <algorithm>

#include "crypto/library.h"

namespace torvale {

AesKey::AesKey(Bytes key, Use use) {
    const auto set = use == Use::Encrypt ? AES_set_encrypt_key : AES_set_decrypt_key;
    must_succeed(set(key.data(), unsigned(8 * key.size()), this) == 0);
}

void AesBlockCipher::encrypt(std::span<uint8_t, 16> block) const {
    AES_encrypt(block.data(), block.data(), &key_);
}

void AesBlockDecipher::decrypt(std::span<uint8_t, 16> block) const {
    AES_decrypt(block.data(), block.data(), &key_);
}

AesFeedbackCipher::AesFeedbackCipher(Bytes key, std::span<const uint8_t, 16> start) : key_(key) {
    std::ranges::copy(start, feedback_.begin());
}

void AesFeedbackCipher::encrypt(std::span<uint8_t> text) {
    AES_cfb128_encrypt(text.data(), text.data(), text.size(), &key_, feedback_.data(), &used_,
                       AES_ENCRYPT);
}

void AesFeedbackCipher::decrypt(std::span<uint8_t> text) {
    AES_cfb128_encrypt(text.data(), text.data(), text.size(), &key_, feedback_.data(), &used_,
                       AES_DECRYPT);
}

void AesChainCipher::encrypt(std::span<const uint8_t, 16> start, std::span<uint8_t> blocks) const {
    std::array<uint8_t, 16> last;
    std::ranges::copy(start, last.begin());
    AES_cbc_encrypt(blocks.data(), blocks.data(), blocks.size(), &encrypting_, last.data(),
                    AES_ENCRYPT);
}

void AesChainCipher::decrypt(std::span<const uint8_t, 16> start, std::span<uint8_t> blocks) const {
    std::array<uint8_t, 16> last;
    std::ranges::copy(start, last.begin());
    AES_cbc_encrypt(blocks.data(), blocks.data(), blocks.size(), &decrypting_, last.data(),
                    AES_DECRYPT);
}

AesCounterCipher::AesCounterCipher(Bytes key, std::span<const uint8_t, 16> start) : key_(key) {
    std::ranges::copy(start, counter_.begin());
}

void AesCounterCipher::apply(std::span<uint8_t> text) {
    AES_ctr128_encrypt(text.data(), text.data(), text.size(), &key_, counter_.data(), block_.data(),
                       &used_);
}

}  // namespace torvale
