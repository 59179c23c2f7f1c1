#include "proxy/trojan/cipher.h"

#include <utility>

#include "base/text.h"

namespace torvale {

Result<TrojanLayer> TrojanLayer::build(const std::optional<TrojanCipher>& cipher) {
    TrojanLayer layer;
    if (!cipher) return layer;
    if (cipher->password.empty()) return fail(ErrorKind::InvalidInput, "empty password");
    struct Method {
        std::string_view name, other_name;
        Aead::Kind kind;
    };
    constexpr Method kMethods[] = {
        {"aes-128-gcm", "aead_aes_128_gcm", Aead::Kind::Aes128Gcm},
        {"aes-256-gcm", "aead_aes_256_gcm", Aead::Kind::Aes256Gcm},
        {"aes-128-ccm", "aead_aes_128_ccm", Aead::Kind::Aes128Ccm},
        {"aes-256-ccm", "aead_aes_256_ccm", Aead::Kind::Aes256Ccm},
        {"chacha20-ietf-poly1305", "aead_chacha20_poly1305", Aead::Kind::ChaCha20Poly1305},
        {"xchacha20-ietf-poly1305", "aead_xchacha20_poly1305", Aead::Kind::XChaCha20Poly1305},
    };
    const std::string name = cipher->method.empty() ? "aes-128-gcm" : to_lower(cipher->method);
    for (const Method& method : kMethods)
        if (is_one_of(name, {method.name, method.other_name}))
            layer.key_ = std::make_shared<const shadowsocks::AeadKey>(
                shadowsocks::AeadKey::of_password(method.kind, cipher->password));
    if (!layer.key_ && name != "none")
        layer.old_key_ =
            shadowsocks::read_old_key(name == "dummy" ? "none" : name, cipher->password);
    if (layer.key_ || layer.old_key_) return layer;
    return fail(ErrorKind::Unsupported,
                "trojan ss-opts method " + cipher->method + " is not supported");
}

std::unique_ptr<Stream> TrojanLayer::over(std::unique_ptr<Stream> stream,
                                          std::function<bool(Bytes)> admits) const {
    if (key_)
        return std::make_unique<shadowsocks::AeadStream>(std::move(stream), key_,
                                                         std::move(admits));
    return old_key_ ? shadowsocks::encrypt(std::move(stream), old_key_) : std::move(stream);
}

}  // namespace torvale
