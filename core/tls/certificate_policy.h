#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/bytes.h"
#include "base/error.h"
#include "tls/client_options.h"
#include "tls/server_name.h"
#include "tls/trust_store.h"

struct x509_store_st;

namespace torvale {

// Judges the certificates that servers prove themselves with: the one rule set of every TLS client,
// whatever library or code runs its handshake.
class CertificatePolicy {
  public:
    // Fails for a pin or a name that is none.
    static Result<CertificatePolicy> build(const TlsClientOptions& options,
                                           std::shared_ptr<const TrustStore> trust);

    // `chain` is what the server sent, in DER form and its own certificate first; `name` is the
    // server that was asked for. The error says what is wrong.
    Result<> judge(std::span<const Bytes> chain, const ServerName& name) const;

    // The same for a server that stands in for the one asked for, known by this name alone.
    Result<> judge_stand_in(std::span<const Bytes> chain, const ServerName& name) const;

  private:
    Result<> judge_pinned(std::span<const Bytes> chain, const ServerName& name) const;
    Result<> judge_public_key(std::span<const Bytes> chain) const;

    std::shared_ptr<const TrustStore> trust_;
    std::optional<std::array<uint8_t, 32>> pin_;
    std::optional<ServerName> name_;  // asked for in place of the server's
    std::string public_key_;          // DER, of every certificate; empty: any
    bool accepts_any_name_ = false;
    bool accepts_all_ = false;
};

}  // namespace torvale
