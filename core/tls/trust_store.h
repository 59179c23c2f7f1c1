#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

struct x509_store_st;

namespace torvale {

// The certificate authorities that the core trusts: those of the system, those that come with the
// core, and a profile's own. It never changes and may be used from any thread.
class TrustStore {
  public:
    // `custom` are PEM texts; what is wrong with them is logged. Reads files, and takes a while for
    // the first one of a process. Asked for the same again, it gives the same store.
    static std::shared_ptr<const TrustStore> with(std::vector<std::string> custom);

    // Those of a PEM text alone. Fails when there are none in it.
    static Result<std::shared_ptr<const TrustStore>> of_alone(std::string_view pem);

    x509_store_st* authorities() const { return authorities_.get(); }

  private:
    using Authorities = std::unique_ptr<x509_store_st, void (*)(x509_store_st*)>;
    explicit TrustStore(Authorities authorities) : authorities_(std::move(authorities)) {}

    Authorities authorities_;
};

}  // namespace torvale
