#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

struct crypto_buffer_st;
struct evp_pkey_st;
struct ssl_ctx_st;
struct ssl_st;

namespace torvale {

using CertificateChain =
    std::vector<std::unique_ptr<crypto_buffer_st, void (*)(crypto_buffer_st*)>>;
using PrivateKey = std::unique_ptr<evp_pkey_st, void (*)(evp_pkey_st*)>;

// All certificates of a PEM text, of which there may be none.
Result<CertificateChain> read_certificates(std::string_view text);
Result<PrivateKey> read_private_key(std::string_view text);  // of any of the three usual forms

// What one end proves itself with: its certificate, those that lead from there to an authority, and
// the key, which belongs to the certificate.
class CertifiedKey {
  public:
    // The chain must not be empty. Fails when the key is that of another certificate.
    static Result<std::shared_ptr<const CertifiedKey>> make(CertificateChain chain, PrivateKey key);

    Result<> show_in(ssl_st* session) const;
    Result<> show_in(ssl_ctx_st* context) const;

    Bytes certificate() const;  // its own, DER
    evp_pkey_st* key() const { return key_.get(); }

  private:
    CertifiedKey(CertificateChain chain, PrivateKey key)
        : chain_(std::move(chain)), key_(std::move(key)) {}
    std::vector<crypto_buffer_st*> chain() const;

    const CertificateChain chain_;
    const PrivateKey key_;
};

}  // namespace torvale
