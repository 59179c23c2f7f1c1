#include "crypto/aes.h"

#include <algorithm>

#include "crypto/library.h"

namespace torvale {
namespace {

unsigned bits_of(Bytes key) {
    return static_cast<unsigned>(8 * key.size());
}

void wipe_key(AES_KEY& key) {
    wipe({reinterpret_cast<uint8_t*>(&key), sizeof key});
}

}  // namespace

AesBlockCipher::AesBlockCipher(Bytes key) {
    must_succeed(AES_set_encrypt_key(key.data(), bits_of(key), &key_) == 0);
}

AesBlockCipher::~AesBlockCipher() {
    wipe_key(key_);
}

void AesBlockCipher::encrypt(std::span<uint8_t, 16> block) const {
    AES_encrypt(block.data(), block.data(), &key_);
}

AesBlockDecipher::AesBlockDecipher(Bytes key) {
    must_succeed(AES_set_decrypt_key(key.data(), bits_of(key), &key_) == 0);
}

AesBlockDecipher::~AesBlockDecipher() {
    wipe_key(key_);
}

void AesBlockDecipher::decrypt(std::span<uint8_t, 16> block) const {
    AES_decrypt(block.data(), block.data(), &key_);
}

AesFeedbackCipher::AesFeedbackCipher(Bytes key, std::span<const uint8_t, 16> start) {
    must_succeed(AES_set_encrypt_key(key.data(), bits_of(key), &key_) == 0);
    std::ranges::copy(start, feedback_.begin());
}

AesFeedbackCipher::~AesFeedbackCipher() {
    wipe_key(key_);
}

void AesFeedbackCipher::encrypt(std::span<uint8_t> text) {
    AES_cfb128_encrypt(text.data(), text.data(), text.size(), &key_, feedback_.data(), &used_,
                       AES_ENCRYPT);
}

void AesFeedbackCipher::decrypt(std::span<uint8_t> text) {
    AES_cfb128_encrypt(text.data(), text.data(), text.size(), &key_, feedback_.data(), &used_,
                       AES_DECRYPT);
}

AesCounterCipher::AesCounterCipher(Bytes key, std::span<const uint8_t, 16> start) {
    must_succeed(AES_set_encrypt_key(key.data(), bits_of(key), &key_) == 0);
    std::ranges::copy(start, counter_.begin());
}

AesCounterCipher::~AesCounterCipher() {
    wipe_key(key_);
}

void AesCounterCipher::apply(std::span<uint8_t> text) {
    AES_ctr128_encrypt(text.data(), text.data(), text.size(), &key_, counter_.data(), block_.data(),
                       &used_);
}

}  // namespace torvale
