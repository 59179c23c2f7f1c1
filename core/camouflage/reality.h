#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "crypto/aead.h"
#include "crypto/x25519.h"
#include "tls13/client_hello.h"

// REALITY: a client that knows the server's public key hides a note in the session id of its hello,
// and the server answers with a certificate that nobody else could have made for this connection.
namespace torvale {

using RealityShortId = std::array<uint8_t, 8>;

struct RealityNote {
    uint32_t time;  // in seconds, as the client's clock has it
    RealityShortId short_id;
};

// What both ends know of one connection, and nobody else.
class RealityKey {
  public:
    // From one's own private key, the public key of the other end and the random of the hello.
    static std::optional<RealityKey> derive(const X25519PrivateKey& own,
                                            const X25519PublicKey& peer,
                                            std::span<const uint8_t, 32> random);

    // The session id for a hello in which it is all zeros.
    std::array<uint8_t, 32> seal(const RealityNote& note, Bytes hello) const;
    std::optional<RealityNote> open(const ClientHello& hello) const;

    // Where the signature stands in the server's certificate, of which only this is looked at.
    std::array<uint8_t, 64> sign(Bytes public_key) const;

    // The certificate's public key, if it is one of this connection.
    std::optional<std::array<uint8_t, 32>> check(Bytes certificate) const;

  private:
    RealityKey(const Secret<32>& key, Bytes nonce);

    Secret<32> key_;
    Aead aead_;
    std::array<uint8_t, 12> nonce_;
};

}  // namespace torvale
