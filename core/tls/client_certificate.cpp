#include "tls/client_certificate.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pool.h>
#include <openssl/ssl.h>

#include "base/bytes.h"
#include "platform/home.h"
#include "tls/library.h"
#include "tls/pem.h"

namespace torvale {
namespace {

constexpr std::string_view kKeyLabel = "PRIVATE KEY";
constexpr uint64_t kLongestFile = 1024 * 1024;

// What a setting stands for: a PEM text, or the path of a file with one.
Result<std::string> load_text(const char* key, const std::string& setting, const Home* home) {
    if (setting.empty() || setting.contains("-----BEGIN ")) return setting;
    const auto read = [&]() -> Result<std::string> {
        if (!home) return fail(ErrorKind::NotFound, "there is no home directory");
        const auto path = home->resolve_for_profile(setting);
        if (!path) return fail(ErrorKind::InvalidInput, "path is not subpath of home directory");
        return home->read(*path, kLongestFile);
    };
    auto text = read();
    if (!text) return fail(text.error().while_doing(key));
    return text;
}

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
    const TlsClientOptions& options, const Home* home) {
    if (options.client_certificate.empty() && options.client_key.empty()) return nullptr;
    auto certificate = read(TRY(load_text("certificate", options.client_certificate, home)),
                            TRY(load_text("private-key", options.client_key, home)));
    if (!certificate)
        return fail(ErrorKind::InvalidInput,
                    "parse certificate failed: " + certificate.error().text());
    return certificate;
}

Result<std::shared_ptr<const ClientCertificate>> ClientCertificate::read(
    const std::string& certificate_text, const std::string& key_text) {
    const auto certificate = std::make_shared<ClientCertificate>();
    PemReader reader(certificate_text);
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
    auto key = read_key(key_text);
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
