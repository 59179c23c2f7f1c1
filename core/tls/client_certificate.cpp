#include "tls/client_certificate.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pool.h>
#include <openssl/ssl.h>

#include "base/bytes.h"
#include "tls/library.h"
#include "tls/pem.h"

namespace torvale {
namespace {

constexpr std::string_view kKeyLabel = "PRIVATE KEY";

// Of any of the three forms in which keys are written.
Result<bssl::UniquePtr<EVP_PKEY>> read_key(std::string_view text) {
    PemReader reader(text);
    for (;;) {
        const auto section = TRY(reader.next());
        if (!section) return fail(ErrorKind::InvalidData, "no items found");
        const Bytes data = as_bytes(section->data);
        const uint8_t* bytes = data.data();
        bssl::UniquePtr<EVP_PKEY> key;
        if (section->label == kKeyLabel) {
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

}  // namespace

Result<std::shared_ptr<const ClientCertificate>> ClientCertificate::load(
    const TlsClientOptions& options) {
    if (options.client_certificate.empty() && options.client_key.empty()) return nullptr;
    auto certificate = read(options);
    if (!certificate)
        return fail(ErrorKind::InvalidInput,
                    "parse certificate failed: " + certificate.error().text());
    return certificate;
}

Result<std::shared_ptr<const ClientCertificate>> ClientCertificate::read(
    const TlsClientOptions& options) {
    const auto certificate = std::make_shared<ClientCertificate>();
    PemReader reader(options.client_certificate);
    for (;;) {
        const auto section = reader.next();
        if (!section) return fail(section.error().while_doing("certificate"));
        if (!*section) break;
        if ((*section)->label != "CERTIFICATE") continue;
        const Bytes data = as_bytes((*section)->data);
        certificate->chain_.emplace_back(CRYPTO_BUFFER_new(data.data(), data.size(), nullptr),
                                         CRYPTO_BUFFER_free);
    }
    if (certificate->chain_.empty())
        return fail(ErrorKind::InvalidData, "certificate: no PEM certificate found");
    auto key = read_key(options.client_key);
    if (!key) return fail(key.error().while_doing("key"));
    certificate->key_ = {key->release(), EVP_PKEY_free};

    // The library says at once whether the two belong together.
    const bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_with_buffers_method()));
    const bssl::UniquePtr<SSL> session(SSL_new(context.get()));
    TRY(certificate->show_in(session.get()));
    return certificate;
}

Result<> ClientCertificate::show_in(ssl_st* session) const {
    std::vector<CRYPTO_BUFFER*> chain;
    for (const auto& certificate : chain_)
        chain.push_back(certificate.get());
    if (!SSL_set_chain_and_key(session, chain.data(), chain.size(), key_.get(), nullptr))
        return fail(take_library_error(ErrorKind::InvalidInput).while_doing("client certificate"));
    return {};
}

}  // namespace torvale
