#include "tunnel/testing.h"

#include <openssl/ssl.h>

namespace torvale::testing {

std::string client_hello(const char* name) {
    const bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
    const bssl::UniquePtr<SSL> client(SSL_new(context.get()));
    BIO* sent = BIO_new(BIO_s_mem());
    SSL_set_bio(client.get(), BIO_new(BIO_s_mem()), sent);
    if (name) SSL_set_tlsext_host_name(client.get(), name);
    SSL_connect(client.get());
    const uint8_t* data = nullptr;
    size_t size = 0;
    BIO_mem_contents(sent, &data, &size);
    return std::string(as_text({data, size}));
}

}  // namespace torvale::testing
