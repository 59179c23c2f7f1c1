#pragma once

#include <openssl/base.h>

#include <cstdint>
#include <vector>

namespace torvale {

// The protocols that a server offers, as hellos have them; the first that the client knows too is
// taken. None: it doesn't speak of them.
struct AlpnOffer {
    std::vector<uint8_t> names;
    bool must_agree = false;  // else a client that knows none of them goes on without
};

// What all servers of ours have in common. The certificate is still to be set, and what the server
// thinks of sessions.
bssl::UniquePtr<SSL_CTX> make_server_context(AlpnOffer offer);

}  // namespace torvale
