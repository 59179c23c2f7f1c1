#include "tls/testing.h"

#include <openssl/bio.h>
#include <openssl/bytestring.h>
#include <openssl/ec.h>
#include <openssl/ec_key.h>
#include <openssl/evp.h>
#include <openssl/hpke.h>
#include <openssl/mem.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <stdexcept>

#include "base/address.h"
#include "base/base64.h"
#include "base/hex.h"
#include "crypto/hash.h"
#include "tls/ech_keys.h"

namespace torvale::testing {
namespace {

void must_succeed(bool succeeded) {
    if (!succeeded) throw std::runtime_error("the TLS library refuses");
}

std::string text_of(BIO* out) {
    const uint8_t* data = nullptr;
    size_t size = 0;
    must_succeed(BIO_mem_contents(out, &data, &size));
    return std::string(as_text({data, size}));
}

void extend(X509* certificate, int kind, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
    const bssl::UniquePtr<X509_EXTENSION> extension(
        X509V3_EXT_nconf_nid(nullptr, &context, kind, const_cast<char*>(value.c_str())));
    must_succeed(extension && X509_add_ext(certificate, extension.get(), -1));
}

}  // namespace

Identity::Identity(const Wish& wish) : key(EVP_PKEY_new()), certificate(X509_new()) {
    const bssl::UniquePtr<EC_KEY> ec(EC_KEY_new_by_curve_name(wish.curve));
    must_succeed(EC_KEY_generate_key(ec.get()) && EVP_PKEY_set1_EC_KEY(key.get(), ec.get()));

    static long serial = 0;
    X509* made = certificate.get();
    X509_set_version(made, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(made), ++serial);
    constexpr long kDay = 24 * 60 * 60;
    const long end = long(wish.valid_for.count()) * kDay;
    X509_gmtime_adj(X509_get_notBefore(made), std::min(end, 0L) - kDay);
    X509_gmtime_adj(X509_get_notAfter(made), end);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(made), "CN", MBSTRING_ASC,
                               reinterpret_cast<const uint8_t*>(wish.name.c_str()), -1, -1, 0);
    X509_set_issuer_name(
        made, X509_get_subject_name(wish.issuer ? wish.issuer->certificate.get() : made));
    X509_set_pubkey(made, key.get());
    extend(made, NID_subject_alt_name, (IpAddress::parse(wish.name) ? "IP:" : "DNS:") + wish.name);
    if (wish.is_authority) extend(made, NID_basic_constraints, "critical,CA:TRUE");
    if (wish.usage) extend(made, NID_ext_key_usage, wish.usage);
    must_succeed(X509_sign(made, wish.issuer ? wish.issuer->key.get() : key.get(), EVP_sha256()));
}

std::string Identity::certificate_pem() const {
    const bssl::UniquePtr<BIO> out(BIO_new(BIO_s_mem()));
    must_succeed(PEM_write_bio_X509(out.get(), certificate.get()));
    return text_of(out.get());
}

std::string Identity::key_pem() const {
    const bssl::UniquePtr<BIO> out(BIO_new(BIO_s_mem()));
    must_succeed(
        PEM_write_bio_PrivateKey(out.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr));
    return text_of(out.get());
}

std::string Identity::digest() const {
    uint8_t* data = nullptr;
    const int size = i2d_X509(certificate.get(), &data);
    const bssl::UniquePtr<uint8_t> free_data(data);
    return to_hex(hash_of(Hash::Sha256, {data, size_t(size)}));
}

EchIdentity::EchIdentity(const std::string& public_name, uint8_t id) {
    bssl::ScopedEVP_HPKE_KEY key;
    must_succeed(EVP_HPKE_KEY_generate(key.get(), EVP_hpke_x25519_hkdf_sha256()));
    uint8_t* data = nullptr;
    size_t size = 0;
    must_succeed(SSL_marshal_ech_config(&data, &size, id, key.get(), public_name.c_str(), 64));
    const bssl::UniquePtr<uint8_t> free_data(data);
    uint8_t secret[EVP_HPKE_MAX_PRIVATE_KEY_LENGTH];
    size_t secret_size = 0;
    must_succeed(EVP_HPKE_KEY_private_key(key.get(), secret, &secret_size, sizeof secret));

    std::vector<uint8_t> entry;
    const auto add = [](std::vector<uint8_t>* to, Bytes bytes) {
        to->push_back(uint8_t(bytes.size() >> 8));
        to->push_back(uint8_t(bytes.size()));
        to->insert(to->end(), bytes.begin(), bytes.end());
    };
    add(&entry, {secret, secret_size});
    add(&entry, {data, size});
    add(&config, {data, size});
    pem = "-----BEGIN ECH KEYS-----\n" + to_base64(entry) + "\n-----END ECH KEYS-----\n";
}

TlsServer::TlsServer(std::vector<const Identity*> chain) : context_(SSL_CTX_new(TLS_method())) {
    SSL_CTX* context = context_.get();
    must_succeed(SSL_CTX_use_certificate(context, chain.front()->certificate.get()) &&
                 SSL_CTX_use_PrivateKey(context, chain.front()->key.get()));
    for (size_t i = 1; i < chain.size(); ++i)
        must_succeed(SSL_CTX_add1_chain_cert(context, chain[i]->certificate.get()));
}

void TlsServer::use(const EchIdentity& ech) {
    const auto keys = read_ech_keys(ech.pem);
    must_succeed(keys && SSL_CTX_set1_ech_keys(context_.get(), keys->get()));
}

void TlsServer::staple(bool is_revoked) {
    constexpr const char* kRevoked =
        "MIH/CgEAoIH5MIH2BgkrBgEFBQcwAQEEgegwgeUwgY2iFgQUkhIVOvSe/kK9YJGkuUisl45sSXMYDzIwMjYxMjI0"
        "MTcwMDA3WjBiMGAwOjAJBgUrDgMCGgUABBSPEm0Dnl6Oh2D6oi7g6gQElilppQQUkhIVOvSe/kK9YJGkuUisl45s"
        "SXMCAQGhERgPMjAyNjEyMDEwMDAwMDBaGA8yMDI2MTIyNDE3MDAwN1owCgYIKoZIzj0EAwIDRwAwRAIgM7Wis9lL"
        "SNQ/ZCknABSo193fZ6jBS0nohEt9fdKrZj4CIHl6ShX3/rgOSnNEgvStzRYo5gYhtQCMKRcW4Fy6uDjD";
    constexpr const char* kGood =
        "MIHvCgEAoIHpMIHmBgkrBgEFBQcwAQEEgdgwgdUwfKIWBBSSEhU69J7+Qr1gkaS5SKyXjmxJcxgPMjAyNjEyMjQx"
        "NzAwMDhaMFEwTzA6MAkGBSsOAwIaBQAEFI8SbQOeXo6HYPqiLuDqBASWKWmlBBSSEhU69J7+Qr1gkaS5SKyXjmxJ"
        "cwIBAoAAGA8yMDI2MTIyNDE3MDAwOFowCgYIKoZIzj0EAwIDSQAwRgIhAKohhiv9cgJg28QZivrzRLjNPIQZR92o"
        "ehTuVUlD5rcxAiEA/3mSL7NZahd6Js5cxP+LNrMRjJDIdI9Nq+1kJKs4/Pw=";
    const auto answer = from_base64(is_revoked ? kRevoked : kGood);
    must_succeed(answer &&
                 SSL_CTX_set_ocsp_response(context_.get(), answer->data(), answer->size()));
}

std::unique_ptr<TlsStream> TlsServer::over(std::unique_ptr<Stream> below) {
    TlsStream::Session session(SSL_new(context_.get()), SSL_free);
    SSL_set_accept_state(session.get());
    return std::make_unique<TlsStream>(std::move(below), std::move(session));
}

}  // namespace torvale::testing
