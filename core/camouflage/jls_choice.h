#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "base/credential.h"
#include "options/camouflage_listener.h"
#include "tls13/client_hello.h"
#include "tls13/key_exchange.h"
#include "tls13/record_protection.h"

namespace torvale {

// What a server and a client who has proved to be a user agree on, over TCP or QUIC.
struct JlsChoice {
    // Why the two can't agree. Over QUIC the client is told; over TCP he sees the site.
    struct Refusal {
        uint8_t alert;
        const char* why;
    };
    enum class Carrier : uint8_t { Tcp, Quic };

    // Whether the hello could be a user's. Who he is shows only when all of them are tried.
    static bool is_possible(const JlsListener& options, const ClientHello& hello);
    static std::optional<Credential> find_user(const JlsListener& options, Bytes hello);

    // Absent: he wants a server that asks for another hello.
    static std::optional<std::expected<JlsChoice, Refusal>> make(const JlsListener& options,
                                                                 const ClientHello& hello,
                                                                 Carrier carrier, Credential user);

    std::vector<uint8_t> write_hello(const ClientHello& client) const;

    // The encrypted ones, with those of QUIC where it is spoken.
    std::vector<uint8_t> write_extensions(const ClientHello& client,
                                          std::optional<Bytes> quic_parameters = {}) const;

    Credential user;
    const RecordSuite* suite;
    KeyGroup group;
    ServerShare share;
    std::string alpn;  // empty: none
};

// Nobody will honour it; but servers send one.
std::vector<uint8_t> write_jls_ticket(const RecordSuite& suite);

}  // namespace torvale
