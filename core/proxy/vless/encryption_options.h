#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"
#include "crypto/ml_kem.h"
#include "crypto/secret.h"
#include "crypto/x25519.h"

// VLESS's own encryption, as nodes and listeners write it: words and keys with dots between them.
namespace torvale {

// What of it a stranger could still tell from noise.
enum class EncryptionLook : uint8_t { Records, MaskedKeys, Noise };

// A number that is drawn anew for each handshake: one from low to high, or none.
struct PaddingRule {
    uint32_t percent;
    uint32_t low;
    uint32_t high;

    uint32_t draw() const;
};

// How the handshake's last message is padded and cut into pieces.
struct PaddingPlan {
    std::vector<size_t> pieces;                     // the first one goes with the message
    std::vector<std::chrono::milliseconds> pauses;  // behind them

    size_t total() const;
    static PaddingPlan draw(const std::vector<PaddingRule>& rules);  // lengths and pauses in turn
};

using EncryptionPublicKey = std::variant<X25519PublicKey, MlKemPublicKey>;
using EncryptionPrivateKey = std::variant<X25519PrivateKey, MlKemPrivateKey>;

Bytes bytes_of(const EncryptionPublicKey& key);
EncryptionPublicKey public_key_of(const EncryptionPrivateKey& key);

// Of a node.
struct ClientEncryption {
    EncryptionLook look = EncryptionLook::Records;
    bool resumes = false;  // with a ticket of the connection before
    std::vector<EncryptionPublicKey> keys;
    std::vector<PaddingRule> padding;

    static Result<ClientEncryption> parse(std::string_view text);
};

// Of a listener.
struct ServerEncryption {
    EncryptionLook look = EncryptionLook::Records;
    uint16_t ticket_from = 0;  // seconds that a ticket holds; both 0: there are none
    uint16_t ticket_to = 0;    // 0: about as long as the other says
    std::vector<EncryptionPrivateKey> keys;
    std::vector<PaddingRule> padding;

    uint16_t draw_ticket_lifetime() const;

    static Result<ServerEncryption> parse(std::string_view text);
};

std::unexpected<Error> encryption_error(std::string_view what);

}  // namespace torvale
