#include <algorithm>
#include <vector>

#include "crypto/aead_cipher.h"
#include "crypto/aes.h"
#include "crypto/library.h"

namespace torvale {
namespace {

constexpr size_t kNonce = 12;
constexpr size_t kLength = 15 - kNonce;  // how many bytes tell the text's length

using Block = std::array<uint8_t, 16>;

Block make_block(uint8_t flags, Bytes nonce, size_t number) {
    Block block{flags};
    std::ranges::copy(nonce, block.begin() + 1);
    for (size_t i = 1; i <= kLength; ++i, number >>= 8)
        block[block.size() - i] = uint8_t(number);
    return block;
}

class AesCcm final : public AeadCipher {
  public:
    explicit AesCcm(Bytes key) : key_size_(key.size()), blocks_(key) {
        std::ranges::copy(key, key_.begin());
    }

    void seal(Bytes nonce, Bytes associated, std::span<uint8_t> text,
              std::span<uint8_t, Aead::kTagSize> tag) const override {
        std::ranges::copy(sum_of(nonce, associated, text), tag.begin());
        mask(nonce, tag, text);
    }

    bool open(Bytes nonce, Bytes associated, std::span<uint8_t> text,
              std::span<const uint8_t, Aead::kTagSize> tag) const override {
        Tag bare;
        std::ranges::copy(tag, bare.begin());
        mask(nonce, bare, text);
        return is_equal_secret(bare, sum_of(nonce, associated, text));
    }

  private:
    // The same to encrypt and to decrypt.
    void mask(Bytes nonce, std::span<uint8_t> tag, std::span<uint8_t> text) const {
        AesCounterCipher cipher(Bytes(key_).first(key_size_), make_block(kLength - 1, nonce, 0));
        cipher.apply(tag);
        cipher.apply(text);
    }

    Block sum_of(Bytes nonce, Bytes associated, Bytes text) const {
        must_succeed(text.size() >> (8 * kLength) == 0 && associated.size() < 0xff00);
        const uint8_t flags = (Aead::kTagSize - 2) / 2 * 8 + kLength - 1;
        Block sum = make_block(flags | (associated.empty() ? 0 : 0x40), nonce, text.size());
        blocks_.encrypt(sum);
        if (!associated.empty()) {
            std::vector<uint8_t> led{uint8_t(associated.size() >> 8), uint8_t(associated.size())};
            led.insert(led.end(), associated.begin(), associated.end());
            add(led, sum);
        }
        add(text, sum);
        return sum;
    }

    void add(Bytes data, Block& sum) const {
        while (!data.empty()) {
            const Bytes piece = data.first(std::min(data.size(), sum.size()));
            for (size_t i = 0; i < piece.size(); ++i)
                sum[i] ^= piece[i];
            blocks_.encrypt(sum);
            data = data.subspan(piece.size());
        }
    }

    Secret<32> key_;
    const size_t key_size_;
    const AesBlockCipher blocks_;
};

}  // namespace

std::unique_ptr<const AeadCipher> make_aes_ccm(Bytes key) {
    return std::make_unique<AesCcm>(key);
}

}  // namespace torvale
