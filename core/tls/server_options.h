#pragma once

#include <cstdint>
#include <string>

namespace torvale {

// Whether clients have to show a certificate, and whether it must lead to a known authority.
enum class ClientAuth : uint8_t { None, Request, RequireAny, VerifyIfGiven, RequireAndVerify };

// What a listener needs to speak TLS. The texts are PEM or paths, as written.
struct ListenerTls {
    std::string certificate;
    std::string private_key;
    ClientAuth client_auth = ClientAuth::None;
    std::string client_auth_certificate;
    std::string ech_key;  // empty: no ECH
};

}  // namespace torvale
