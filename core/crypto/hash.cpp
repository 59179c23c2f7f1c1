/*
 * Computes hashes and HMACs through the library's EVP and HMAC calls, either in one go or piece by
 * piece. method_of picks the library's algorithm for all of them, and the result of each hashing
 * call goes through must_succeed. Hasher and Hmac each own one library context, which add feeds
 * and finish reads.
 */
#include "crypto/hash.h"

#include <openssl/digest.h>
#include <openssl/hmac.h>

#include "crypto/library.h"

namespace torvale {

const EVP_MD* method_of(Hash hash) {
    switch (hash) {
        case Hash::Md5:
            return EVP_md5();
        case Hash::Sha1:
            return EVP_sha1();
        case Hash::Sha224:
            return EVP_sha224();
        case Hash::Sha256:
            return EVP_sha256();
        case Hash::Sha384:
            return EVP_sha384();
        case Hash::Sha512:
            return EVP_sha512();
    }
    // Reached only if `hash` holds a value outside the enum.
    std::abort();
}

Digest hash_of(Hash hash, Bytes data) {
    Digest digest;
    must_succeed(EVP_Digest(data.data(), data.size(), digest.bytes.data(), &digest.length,
                            method_of(hash), nullptr));
    return digest;
}

Digest hmac_of(Hash hash, Bytes key, Bytes data) {
    Digest digest;
    must_succeed(HMAC(method_of(hash), key.data(), key.size(), data.data(), data.size(),
                      digest.bytes.data(), &digest.length) != nullptr);
    return digest;
}

Hasher::Hasher(Hash hash) : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    must_succeed(EVP_DigestInit_ex(context_.get(), method_of(hash), nullptr));
}

// Copies the context's state into a new one, so the two hashers go on independently and each frees
// its own.
Hasher::Hasher(const Hasher& other) : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    must_succeed(EVP_MD_CTX_copy_ex(context_.get(), other.context_.get()));
}

Hasher& Hasher::add(Bytes data) {
    must_succeed(EVP_DigestUpdate(context_.get(), data.data(), data.size()));
    return *this;
}

Digest Hasher::finish() const {
    // Finalizing ends a context for further data, so it is done to a copy; that lets finish be
    // const and more pieces follow.
    const Hasher last = *this;
    Digest digest;
    must_succeed(EVP_DigestFinal_ex(last.context_.get(), digest.bytes.data(), &digest.length));
    return digest;
}

Hmac::Hmac(Hash hash, Bytes key) : context_(HMAC_CTX_new(), HMAC_CTX_free) {
    // No key at all would mean the key of the time before.
    const uint8_t* data = key.empty() ? reinterpret_cast<const uint8_t*>("") : key.data();
    // The size stays 0, so the library reads nothing through the pointer; it only has to be
    // non-null.
    must_succeed(HMAC_Init_ex(context_.get(), data, key.size(), method_of(hash), nullptr));
}

Hmac::Hmac(const Hmac& other) : context_(HMAC_CTX_new(), HMAC_CTX_free) {
    must_succeed(HMAC_CTX_copy_ex(context_.get(), other.context_.get()));
}

Hmac& Hmac::add(Bytes data) {
    must_succeed(HMAC_Update(context_.get(), data.data(), data.size()));
    return *this;
}

Digest Hmac::finish() const {
    // As in Hasher::finish, the copy is the one that gets closed.
    const Hmac last = *this;
    Digest digest;
    must_succeed(HMAC_Final(last.context_.get(), digest.bytes.data(), &digest.length));
    return digest;
}

}  // namespace torvale
