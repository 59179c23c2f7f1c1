#include "crypto/aead.h"

#include <openssl/aead.h>

#include <algorithm>

#include "crypto/aead_cipher.h"
#include "crypto/library.h"
#include "crypto/secret.h"

namespace torvale {
namespace {

// Null: the library is not asked for it.
const EVP_AEAD* method_of(Aead::Kind kind) {
    switch (kind) {
        case Aead::Kind::Aes128Gcm:
            return EVP_aead_aes_128_gcm();
        case Aead::Kind::Aes192Gcm:
            return EVP_aead_aes_192_gcm();
        case Aead::Kind::Aes256Gcm:
            return EVP_aead_aes_256_gcm();
        case Aead::Kind::ChaCha20Poly1305:
            return EVP_aead_chacha20_poly1305();
        case Aead::Kind::XChaCha20Poly1305:
            return EVP_aead_xchacha20_poly1305();
        default:
            return nullptr;
    }
}

std::unique_ptr<const AeadCipher> make_own(Aead::Kind kind, Bytes key) {
    switch (kind) {
        case Aead::Kind::Aes128GcmSiv:
        case Aead::Kind::Aes256GcmSiv:
            return make_aes_gcm_siv(key);
        case Aead::Kind::Aes128Ccm:
        case Aead::Kind::Aes256Ccm:
            return make_aes_ccm(key);
        case Aead::Kind::ChaCha8Poly1305:
        case Aead::Kind::XChaCha8Poly1305:
            return make_chacha8(key);
        default:
            return nullptr;
    }
}

}  // namespace

Aead::Kind Aead::fastest() {
    return EVP_has_aes_hardware() ? Kind::Aes256Gcm : Kind::ChaCha20Poly1305;
}

size_t Aead::key_size(Kind kind) {
    if (const EVP_AEAD* method = method_of(kind)) return EVP_AEAD_key_length(method);
    return kind == Kind::Aes128GcmSiv || kind == Kind::Aes128Ccm ? 16 : 32;
}

size_t Aead::nonce_size(Kind kind) {
    if (const EVP_AEAD* method = method_of(kind)) return EVP_AEAD_nonce_length(method);
    return kind == Kind::XChaCha8Poly1305 ? 24 : 12;
}

Aead::Aead(Kind kind, Bytes key) : context_(nullptr, EVP_AEAD_CTX_free), own_(make_own(kind, key)) {
    must_succeed(key.size() == key_size(kind));
    if (own_) return;
    context_.reset(EVP_AEAD_CTX_new(method_of(kind), key.data(), key.size(), kTagSize));
    must_succeed(context_ != nullptr);
}

Aead::Aead(Aead&&) noexcept = default;
Aead& Aead::operator=(Aead&&) noexcept = default;
Aead::~Aead() = default;

void Aead::seal(Bytes nonce, Bytes associated, std::span<uint8_t> text,
                std::span<uint8_t, kTagSize> tag) const {
    if (own_) return own_->seal(nonce, associated, text, tag);
    size_t tag_size;
    must_succeed(EVP_AEAD_CTX_seal_scatter(
        context_.get(), text.data(), tag.data(), &tag_size, tag.size(), nonce.data(), nonce.size(),
        text.data(), text.size(), nullptr, 0, associated.data(), associated.size()));
}

bool Aead::open(Bytes nonce, Bytes associated, std::span<uint8_t> text,
                std::span<const uint8_t, kTagSize> tag) const {
    if (own_) {
        const bool is_good = own_->open(nonce, associated, text, tag);
        if (!is_good) wipe(text);
        return is_good;
    }
    return EVP_AEAD_CTX_open_gather(context_.get(), text.data(), nonce.data(), nonce.size(),
                                    text.data(), text.size(), tag.data(), tag.size(),
                                    associated.data(), associated.size()) == 1;
}

void Aead::seal(Bytes nonce, Bytes associated, std::span<uint8_t> text_and_tag) const {
    must_succeed(text_and_tag.size() >= kTagSize);
    const auto text = text_and_tag.first(text_and_tag.size() - kTagSize);
    seal(nonce, associated, text, text_and_tag.last<kTagSize>());
}

bool Aead::open(Bytes nonce, Bytes associated, std::span<uint8_t> text_and_tag) const {
    if (text_and_tag.size() < kTagSize) return false;
    const auto text = text_and_tag.first(text_and_tag.size() - kTagSize);
    return open(nonce, associated, text, text_and_tag.last<kTagSize>());
}

bool Aead::open_into(std::span<uint8_t> out, Bytes nonce, Bytes associated,
                     Bytes text_and_tag) const {
    if (text_and_tag.size() < kTagSize) return false;
    const Bytes text = text_and_tag.first(text_and_tag.size() - kTagSize);
    must_succeed(out.size() == text.size());
    if (own_) {
        std::ranges::copy(text, out.begin());
        return open(nonce, associated, out, text_and_tag.last<kTagSize>());
    }
    return EVP_AEAD_CTX_open_gather(context_.get(), out.data(), nonce.data(), nonce.size(),
                                    text.data(), text.size(), text.data() + text.size(), kTagSize,
                                    associated.data(), associated.size()) == 1;
}

}  // namespace torvale
