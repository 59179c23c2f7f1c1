#pragma once

#include <memory>
#include <vector>

#include "base/error.h"
#include "tls/client_options.h"

struct crypto_buffer_st;
struct evp_pkey_st;
struct ssl_st;

namespace torvale {

class Home;

// What a client proves itself with, where a server asks for it.
class ClientCertificate {
  public:
    // Null when the options hold none. Files that they name are looked for in the home.
    static Result<std::shared_ptr<const ClientCertificate>> load(const TlsClientOptions& options,
                                                                 const Home* home);

    Result<> show_in(ssl_st* session) const;

  private:
    static Result<std::shared_ptr<const ClientCertificate>> read(const std::string& certificate,
                                                                 const std::string& key);

    std::vector<std::unique_ptr<crypto_buffer_st, void (*)(crypto_buffer_st*)>> chain_;
    std::unique_ptr<evp_pkey_st, void (*)(evp_pkey_st*)> key_{nullptr, nullptr};
};

}  // namespace torvale
