#pragma once

#include <openssl/base.h>
#include <openssl/nid.h>

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "net/stream.h"
#include "tls/tls_stream.h"

// What tests of TLS need; not part of the program.
namespace torvale::testing {

// A certificate with its key.
struct Identity {
    struct Wish {
        std::string name = "example.test";  // or an IP address
        const Identity* issuer = nullptr;   // null: itself
        bool is_authority = false;
        std::chrono::days valid_for{30};  // less than 0: it ended so long ago
        const char* usage = nullptr;
        int curve = NID_X9_62_prime256v1;
    };
    explicit Identity(const Wish& wish);

    std::string certificate_pem() const;
    std::string key_pem() const;
    std::string digest() const;  // SHA-256, hexadecimal

    bssl::UniquePtr<EVP_PKEY> key;
    bssl::UniquePtr<X509> certificate;
};

// Keys for encrypted hellos.
struct EchIdentity {
    explicit EchIdentity(const std::string& public_name, uint8_t id = 1);

    std::string pem;              // what a server reads
    std::vector<uint8_t> config;  // the list that clients get
};

class TlsServer {
  public:
    // The chain begins with the server's own certificate.
    explicit TlsServer(std::vector<const Identity*> chain);

    SSL_CTX* context() { return context_.get(); }
    void use(const EchIdentity& ech);
    void staple(bool is_revoked);  // what an authority once said of a certificate

    std::unique_ptr<TlsStream> over(std::unique_ptr<Stream> below);  // hands aren't shaken yet

  private:
    bssl::UniquePtr<SSL_CTX> context_;
};

}  // namespace torvale::testing
