#include "crypto/aead.h"

#include <openssl/aead.h>

#include "crypto/library.h"

namespace torvale {
namespace {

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
    }
    std::abort();
}

}  // namespace

Aead::Kind Aead::fastest() {
    return EVP_has_aes_hardware() ? Kind::Aes256Gcm : Kind::ChaCha20Poly1305;
}

size_t Aead::key_size(Kind kind) {
    return EVP_AEAD_key_length(method_of(kind));
}

size_t Aead::nonce_size(Kind kind) {
    return EVP_AEAD_nonce_length(method_of(kind));
}

Aead::Aead(Kind kind, Bytes key)
    : context_(EVP_AEAD_CTX_new(method_of(kind), key.data(), key.size(), kTagSize),
               EVP_AEAD_CTX_free) {
    must_succeed(context_ != nullptr);
}

void Aead::seal(Bytes nonce, Bytes associated, std::span<uint8_t> text,
                std::span<uint8_t, kTagSize> tag) const {
    size_t tag_size;
    must_succeed(EVP_AEAD_CTX_seal_scatter(
        context_.get(), text.data(), tag.data(), &tag_size, tag.size(), nonce.data(), nonce.size(),
        text.data(), text.size(), nullptr, 0, associated.data(), associated.size()));
}

bool Aead::open(Bytes nonce, Bytes associated, std::span<uint8_t> text,
                std::span<const uint8_t, kTagSize> tag) const {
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
    return EVP_AEAD_CTX_open_gather(context_.get(), out.data(), nonce.data(), nonce.size(),
                                    text.data(), text.size(), text.data() + text.size(), kTagSize,
                                    associated.data(), associated.size()) == 1;
}

}  // namespace torvale
