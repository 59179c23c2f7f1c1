#include "tls/certified_key.h"

#include <openssl/bytestring.h>
#include <openssl/evp.h>
#include <openssl/pool.h>
#include <openssl/ssl.h>

#include "tls/library.h"
#include "tls/pem.h"

namespace torvale {

Result<CertificateChain> read_certificates(std::string_view text) {
    CertificateChain chain;
    PemReader reader(text);
    for (;;) {
        const auto section = TRY(reader.next());
        if (!section) return chain;
        if (section->label != "CERTIFICATE") continue;
        const Bytes data = as_bytes(section->data);
        chain.emplace_back(CRYPTO_BUFFER_new(data.data(), data.size(), nullptr),
                           CRYPTO_BUFFER_free);
    }
}

Result<PrivateKey> read_private_key(std::string_view text) {
    PemReader reader(text);
    for (;;) {
        const auto section = TRY(reader.next());
        if (!section) return fail(ErrorKind::InvalidData, "no items found");
        const Bytes data = as_bytes(section->data);
        const uint8_t* bytes = data.data();
        PrivateKey key(nullptr, EVP_PKEY_free);
        if (section->label == "PRIVATE KEY") {
            CBS cbs(data);
            key.reset(EVP_parse_private_key(&cbs));
        } else if (section->label == "RSA PRIVATE KEY") {
            key.reset(d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &bytes, long(data.size())));
        } else if (section->label == "EC PRIVATE KEY") {
            key.reset(d2i_PrivateKey(EVP_PKEY_EC, nullptr, &bytes, long(data.size())));
        } else {
            continue;
        }
        if (!key) return fail(take_library_error(ErrorKind::InvalidData));
        return key;
    }
}

Result<std::shared_ptr<const CertifiedKey>> CertifiedKey::make(CertificateChain chain,
                                                               PrivateKey key) {
    std::shared_ptr<const CertifiedKey> made(new CertifiedKey(std::move(chain), std::move(key)));
    // The library says at once whether the two belong together.
    const bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_with_buffers_method()));
    TRY(made->show_in(context.get()));
    return made;
}

std::vector<CRYPTO_BUFFER*> CertifiedKey::chain() const {
    std::vector<CRYPTO_BUFFER*> chain;
    for (const auto& certificate : chain_)
        chain.push_back(certificate.get());
    return chain;
}

Result<> CertifiedKey::show_in(ssl_st* session) const {
    const auto all = chain();
    if (!SSL_set_chain_and_key(session, all.data(), all.size(), key_.get(), nullptr))
        return fail(take_library_error(ErrorKind::InvalidInput));
    return {};
}

Result<> CertifiedKey::show_in(ssl_ctx_st* context) const {
    const auto all = chain();
    if (!SSL_CTX_set_chain_and_key(context, all.data(), all.size(), key_.get(), nullptr))
        return fail(take_library_error(ErrorKind::InvalidInput));
    return {};
}

Bytes CertifiedKey::certificate() const {
    const CRYPTO_BUFFER* own = chain_.front().get();
    return {CRYPTO_BUFFER_data(own), CRYPTO_BUFFER_len(own)};
}

}  // namespace torvale
