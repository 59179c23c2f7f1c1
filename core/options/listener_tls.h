#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "options/section_reader.h"

namespace torvale {

enum class ClientAuth : uint8_t { None, Request, RequireAny, VerifyIfGiven, RequireAndVerify };

// What a listener needs to speak TLS. The texts are PEM or paths, as written.
struct ListenerTls {
    std::string certificate;
    std::string private_key;
    ClientAuth client_auth = ClientAuth::None;
    std::string client_auth_certificate;
    std::string ech_key;  // empty: no ECH
};

// Absent: the listener has no certificate.
std::optional<ListenerTls> read_listener_tls(SectionReader& reader);

// Of a listener on QUIC, which makes a certificate of its own when both texts are empty.
ListenerTls read_quic_listener_tls(SectionReader& reader);

}  // namespace torvale
