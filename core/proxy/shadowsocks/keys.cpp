#include "proxy/shadowsocks/keys.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "crypto/blake3.h"

namespace torvale::shadowsocks {
namespace {

constexpr Method kMethods[] = {
    {"aes-128-gcm", Aead::Kind::Aes128Gcm},
    {"aes-256-gcm", Aead::Kind::Aes256Gcm},
    {"chacha20-ietf-poly1305", Aead::Kind::ChaCha20Poly1305},
    {"xchacha20-ietf-poly1305", Aead::Kind::XChaCha20Poly1305},
    {"aes-128-ccm", Aead::Kind::Aes128Ccm},
    {"aes-256-ccm", Aead::Kind::Aes256Ccm},
    {"aes-128-gcm-siv", Aead::Kind::Aes128GcmSiv},
    {"aes-256-gcm-siv", Aead::Kind::Aes256GcmSiv},
    {"2022-blake3-aes-128-gcm", Aead::Kind::Aes128Gcm, Edition::Of2022},
    {"2022-blake3-aes-256-gcm", Aead::Kind::Aes256Gcm, Edition::Of2022},
    {"2022-blake3-chacha20-poly1305", Aead::Kind::ChaCha20Poly1305, Edition::Of2022},
    {"2022-blake3-chacha8-poly1305", Aead::Kind::ChaCha8Poly1305, Edition::Of2022},
};

}  // namespace

bool Method::has_identities() const {
    return edition == Edition::Of2022 &&
           (cipher == Aead::Kind::Aes128Gcm || cipher == Aead::Kind::Aes256Gcm);
}

Result<const Method*> find_method(std::string_view name) {
    const auto* method = std::ranges::find(kMethods, name, &Method::name);
    if (method == std::end(kMethods))
        return fail(ErrorKind::Unsupported,
                    "shadowsocks cipher " + std::string(name) + " is not supported");
    return method;
}

Result<std::shared_ptr<const AeadKey>> read_key(const Method& method, std::string_view password) {
    if (method.edition == Edition::First)
        return std::make_shared<const AeadKey>(AeadKey::of_password(method.cipher, password));
    AeadKey key{method.cipher, TRY(from_base64(password)), method.edition};
    if (key.bytes.size() != Aead::key_size(method.cipher))
        return fail(ErrorKind::InvalidInput, "invalid key length");
    return std::make_shared<const AeadKey>(std::move(key));
}

Result<ClientKeys> read_client_keys(const Method& method, std::string_view password) {
    ClientKeys keys;
    if (method.edition == Edition::First) {
        keys.own = TRY(read_key(method, password));
        return keys;
    }
    for (const std::string_view text : Split(password, ':'))
        keys.identities.push_back(TRY(read_key(method, text)));
    keys.own = std::move(keys.identities.back());
    keys.identities.pop_back();
    if (!keys.identities.empty() && !method.has_identities())
        return fail(ErrorKind::InvalidInput,
                    "Shadowsocks 2022 EIH support only available in AES ciphers");
    return keys;
}

KeyHash hash_key(const AeadKey& key) {
    KeyHash hash;
    std::ranges::copy(Bytes(blake3(key.bytes)).first(hash.size()), hash.begin());
    return hash;
}

}  // namespace torvale::shadowsocks
