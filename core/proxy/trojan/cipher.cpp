#include "proxy/trojan/cipher.h"

#include "base/text.h"

namespace torvale {

Result<std::shared_ptr<const shadowsocks::AeadKey>> make_trojan_key(
    const std::optional<TrojanCipher>& cipher) {
    if (!cipher) return nullptr;
    if (cipher->password.empty()) return fail(ErrorKind::InvalidInput, "empty password");
    struct Method {
        std::string_view name, other_name;
        Aead::Kind kind;
    };
    constexpr Method kMethods[] = {
        {"AES-128-GCM", "AEAD_AES_128_GCM", Aead::Kind::Aes128Gcm},
        {"AES-256-GCM", "AEAD_AES_256_GCM", Aead::Kind::Aes256Gcm},
        {"CHACHA20-IETF-POLY1305", "AEAD_CHACHA20_POLY1305", Aead::Kind::ChaCha20Poly1305},
        {"XCHACHA20-IETF-POLY1305", "AEAD_XCHACHA20_POLY1305", Aead::Kind::XChaCha20Poly1305},
    };
    const std::string name = cipher->method.empty() ? "AES-128-GCM" : to_upper(cipher->method);
    for (const Method& method : kMethods)
        if (is_one_of(name, {method.name, method.other_name}))
            return std::make_shared<const shadowsocks::AeadKey>(
                shadowsocks::AeadKey::of_password(method.kind, cipher->password));
    return fail(ErrorKind::Unsupported,
                "trojan ss-opts method " + cipher->method + " is not supported");
}

}  // namespace torvale
