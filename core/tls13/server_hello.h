#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes.h"
#include "base/error.h"
#include "tls13/client_hello.h"

namespace torvale {

// What a server says first. It views the message.
struct ServerHello {
    // Fails for all but a whole hello of TLS 1.3 that settles the key exchange.
    static Result<ServerHello> read(Bytes message);

    // Whether a hello is of TLS 1.3, also if it asks the client for another one.
    static bool is_tls13(Bytes message);

    Bytes message;
    std::span<const uint8_t, 32> random;
    Bytes session_id;
    uint16_t suite;
    KeyGroup group;
    Bytes key_share;
    HelloExtensions extensions;
};

}  // namespace torvale
