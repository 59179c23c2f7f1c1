#include <openssl/aead.h>

#include <vector>

#include "crypto/aead_cipher.h"
#include "crypto/library.h"

namespace torvale {
namespace {

// The library has it, but opens only what has its tag right behind the text.
class AesGcmSiv final : public AeadCipher {
  public:
    explicit AesGcmSiv(Bytes key)
        : context_(EVP_AEAD_CTX_new(
                       key.size() == 16 ? EVP_aead_aes_128_gcm_siv() : EVP_aead_aes_256_gcm_siv(),
                       key.data(), key.size(), Aead::kTagSize),
                   EVP_AEAD_CTX_free) {
        must_succeed(context_ != nullptr);
    }

    void seal(Bytes nonce, Bytes associated, std::span<uint8_t> text,
              std::span<uint8_t, Aead::kTagSize> tag) const override {
        size_t tag_size;
        must_succeed(EVP_AEAD_CTX_seal_scatter(context_.get(), text.data(), tag.data(), &tag_size,
                                               tag.size(), nonce.data(), nonce.size(), text.data(),
                                               text.size(), nullptr, 0, associated.data(),
                                               associated.size()));
    }

    bool open(Bytes nonce, Bytes associated, std::span<uint8_t> text,
              std::span<const uint8_t, Aead::kTagSize> tag) const override {
        std::vector<uint8_t> both(text.begin(), text.end());
        both.insert(both.end(), tag.begin(), tag.end());
        size_t size;
        return EVP_AEAD_CTX_open(context_.get(), text.data(), &size, text.size(), nonce.data(),
                                 nonce.size(), both.data(), both.size(), associated.data(),
                                 associated.size()) == 1;
    }

  private:
    const std::unique_ptr<EVP_AEAD_CTX, void (*)(EVP_AEAD_CTX*)> context_;
};

}  // namespace

std::unique_ptr<const AeadCipher> make_aes_gcm_siv(Bytes key) {
    return std::make_unique<AesGcmSiv>(key);
}

}  // namespace torvale
