#include "tls/self_signed.h"

#include <openssl/evp.h>
#include <openssl/mem.h>
#include <openssl/nid.h>
#include <openssl/pool.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "base/clock.h"
#include "tls/library.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds kValidity = 365 * 24h;  // before and after now

KeyKind kind_for(SelfSignedFor use) {
    if (use == SelfSignedFor::Quic) return KeyKind::Rsa;
    return use == SelfSignedFor::Jls ? KeyKind::P256 : KeyKind::Ed25519;
}

bool set_dates(SelfSignedFor use, X509* certificate) {
    ASN1_TIME* begin = X509_getm_notBefore(certificate);
    ASN1_TIME* end = X509_getm_notAfter(certificate);
    if (use == SelfSignedFor::Reality) {
        constexpr const char* kFirstDay = "00010101000000Z";
        return ASN1_TIME_set_string(begin, kFirstDay) && ASN1_TIME_set_string(end, kFirstDay);
    }
    const auto now = Clock::wall();
    return ASN1_TIME_set(begin, std::chrono::system_clock::to_time_t(now - kValidity)) &&
           ASN1_TIME_set(end, std::chrono::system_clock::to_time_t(now + kValidity));
}

const char* label_of(SelfSignedFor use) {
    if (use == SelfSignedFor::Jls) return "JLS certificate";
    return use == SelfSignedFor::Reality ? "REALITY certificate" : "self-signed certificate";
}

// Signs the certificate with the key that it is for.
Result<std::shared_ptr<const CertifiedKey>> finish(X509* certificate, PrivateKey key,
                                                   const EVP_MD* hash, const char* label) {
    uint8_t* data = nullptr;
    int size = 0;
    if (!X509_set_version(certificate, X509_VERSION_3) ||
        !X509_set_pubkey(certificate, key.get()) || !X509_sign(certificate, key.get(), hash) ||
        (size = i2d_X509(certificate, &data)) <= 0)
        return fail(take_library_error(ErrorKind::Other).while_doing(label));
    const bssl::UniquePtr<uint8_t> free_data(data);
    CertificateChain chain;
    chain.emplace_back(CRYPTO_BUFFER_new(data, size_t(size), nullptr), CRYPTO_BUFFER_free);
    return CertifiedKey::make(std::move(chain), std::move(key));
}

}  // namespace

PrivateKey make_private_key(KeyKind kind) {
    const int type = kind == KeyKind::Rsa    ? EVP_PKEY_RSA
                     : kind == KeyKind::P256 ? EVP_PKEY_EC
                                             : EVP_PKEY_ED25519;
    const bssl::UniquePtr<EVP_PKEY_CTX> maker(EVP_PKEY_CTX_new_id(type, nullptr));
    EVP_PKEY* made = nullptr;
    const bool is_made =
        EVP_PKEY_keygen_init(maker.get()) &&
        (kind != KeyKind::Rsa || EVP_PKEY_CTX_set_rsa_keygen_bits(maker.get(), 2048)) &&
        (kind != KeyKind::P256 ||
         EVP_PKEY_CTX_set_ec_paramgen_curve_nid(maker.get(), NID_X9_62_prime256v1)) &&
        EVP_PKEY_keygen(maker.get(), &made);
    return PrivateKey(is_made ? made : nullptr, EVP_PKEY_free);
}

Result<std::shared_ptr<const CertifiedKey>> make_self_signed(SelfSignedFor use) {
    const bool is_reality = use == SelfSignedFor::Reality;
    const bssl::UniquePtr<X509> certificate(X509_new());
    PrivateKey key = make_private_key(kind_for(use));
    if (!key || !ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), is_reality ? 0 : 1) ||
        !set_dates(use, certificate.get()))
        return fail(take_library_error(ErrorKind::Other).while_doing(label_of(use)));
    return finish(certificate.get(), std::move(key), is_reality ? nullptr : EVP_sha256(),
                  label_of(use));
}

Result<std::shared_ptr<const CertifiedKey>> certify_itself(PrivateKey key) {
    constexpr auto kClocksDiffer = 1h;
    constexpr auto kLasts = 24h;
    const bssl::UniquePtr<X509> certificate(X509_new());
    const auto now = Clock::wall();
    const auto set = [](ASN1_TIME* time, std::chrono::system_clock::time_point value) {
        return ASN1_TIME_set(time, std::chrono::system_clock::to_time_t(value));
    };
    if (!ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1) ||
        !set(X509_getm_notBefore(certificate.get()), now - kClocksDiffer) ||
        !set(X509_getm_notAfter(certificate.get()), now + kLasts))
        return fail(take_library_error(ErrorKind::Other).while_doing("client certificate"));
    return finish(certificate.get(), std::move(key), EVP_sha256(), "client certificate");
}

}  // namespace torvale
