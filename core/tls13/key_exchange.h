#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "crypto/hash.h"
#include "crypto/ml_kem.h"
#include "crypto/p256.h"
#include "crypto/x25519.h"
#include "tls13/client_hello.h"

namespace torvale {

using SharedSecret = Digest;  // up to 64 bytes

// What a client keeps to itself of the key shares in its hello.
struct ClientKeys {
    X25519PrivateKey x25519 = X25519PrivateKey::generate();
    std::optional<P256PrivateKey> p256;
    std::optional<MlKemPrivateKey> ml_kem;  // used together with the first one

    std::vector<uint8_t> share(KeyGroup group) const;

    // Absent for a group that was not offered, and for a share that makes no secret.
    std::optional<SharedSecret> agree(KeyGroup group, Bytes server_share) const;
};

struct ServerShare {
    std::vector<uint8_t> share;
    SharedSecret secret;
};

// The server's part; absent as above.
std::optional<ServerShare> answer_share(KeyGroup group, Bytes client_share);

}  // namespace torvale
