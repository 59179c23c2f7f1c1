#include "ssh/private_key.h"

#include <openssl/bn.h>
#include <openssl/digest.h>
#include <openssl/ec_key.h>
#include <openssl/ecdsa.h>
#include <openssl/err.h>
#include <openssl/rsa.h>

#include <utility>

#include "crypto/library.h"
#include "ssh/curve.h"
#include "ssh/message.h"

namespace torvale::ssh {
namespace {

std::vector<uint8_t> bytes_of(const BIGNUM* number) {
    std::vector<uint8_t> bytes(BN_num_bytes(number));
    BN_bn2bin(number, bytes.data());
    return bytes;
}

const Curve* curve_of(const EVP_PKEY* key) {
    return Curve::find(*EVP_PKEY_get0_EC_KEY(key));
}

}  // namespace

PrivateKey::PrivateKey(bssl::UniquePtr<EVP_PKEY> key) : key_(std::move(key)) {
    Writer writer;
    if (EVP_PKEY_id(key_.get()) == EVP_PKEY_RSA) {
        const RSA* rsa = EVP_PKEY_get0_RSA(key_.get());
        methods_ = {"rsa-sha2-512", "rsa-sha2-256"};
        writer.text("ssh-rsa")
            .integer(bytes_of(RSA_get0_e(rsa)))
            .integer(bytes_of(RSA_get0_n(rsa)));
    } else if (EVP_PKEY_id(key_.get()) == EVP_PKEY_EC) {
        const Curve* curve = curve_of(key_.get());
        methods_ = {std::string(curve->key_algorithm)};
        const auto point = public_point(*EVP_PKEY_get0_EC_KEY(key_.get()));
        writer.text(curve->key_algorithm).text(curve->name).text(point);
    } else {
        uint8_t point[32];
        size_t size = sizeof point;
        must_succeed(EVP_PKEY_get_raw_public_key(key_.get(), point, &size));
        methods_ = {"ssh-ed25519"};
        writer.text("ssh-ed25519").text(Bytes(point, size));
    }
    public_key_ = writer.take();
}

Result<std::vector<uint8_t>> PrivateKey::sign(Bytes data, std::string_view method) const {
    const EVP_MD* digest = nullptr;
    const bool is_on_curve = EVP_PKEY_id(key_.get()) == EVP_PKEY_EC;
    if (is_on_curve) digest = method_of(curve_of(key_.get())->hash);
    if (method.starts_with("rsa")) digest = method.ends_with("512") ? EVP_sha512() : EVP_sha256();

    bssl::ScopedEVP_MD_CTX context;
    std::vector<uint8_t> signature(EVP_PKEY_size(key_.get()));
    size_t size = signature.size();
    if (!EVP_DigestSignInit(context.get(), nullptr, digest, nullptr, key_.get()) ||
        !EVP_DigestSign(context.get(), signature.data(), &size, data.data(), data.size())) {
        ERR_clear_error();
        return fail(ErrorKind::Other, "signing failed");
    }
    signature.resize(size);
    if (is_on_curve) {
        const bssl::UniquePtr<ECDSA_SIG> numbers(
            ECDSA_SIG_from_bytes(signature.data(), signature.size()));
        signature = Writer()
                        .integer(bytes_of(ECDSA_SIG_get0_r(numbers.get())))
                        .integer(bytes_of(ECDSA_SIG_get0_s(numbers.get())))
                        .take();
    }
    return Writer().text(method).text(signature).take();
}

}  // namespace torvale::ssh
