#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "crypto/blake2s.h"
#include "crypto/x25519.h"
#include "proxy/wireguard/message.h"

// The key agreement: one message each way, after which both sides have the same two keys. The
// functions write and read what stands in a message between its type and its marks.
namespace torvale::wireguard {

// Seconds and nanoseconds, comparable as bytes. A peer takes only later ones from the same sender,
// so that nobody can send a first message once more.
using Timestamp = std::array<uint8_t, 12>;

struct SessionKeys {
    Secret<32> sending;
    Secret<32> receiving;
};

// What is the same in every handshake of two peers.
struct KeyPair {
    X25519PrivateKey own;
    X25519PublicKey own_public;
    X25519PublicKey peer;
    Secret<32> shared;  // by these two keys
    Secret<32> preshared;
};

// What both sides have said so far, and the secret that has grown from it.
struct Transcript {
    Blake2sDigest hash;
    Secret<32> chain;

    explicit Transcript(const X25519PublicKey& responder);

    void add(Bytes said);
    void mix(Bytes secret);
    Secret<32> mix_for_key(Bytes secret);
};

using InitiationBody = std::span<uint8_t, 148 - 4 - 2 * kMarkSize>;
using ResponseBody = std::span<uint8_t, 92 - 4 - 2 * kMarkSize>;

// Our side of a handshake that we have begun.
class Initiation {
  public:
    // `number` is ours for the keys to come.
    Initiation(const KeyPair& keys, uint32_t number, const Timestamp& time, InitiationBody out);

    // The keys, if the answer is the peer's.
    std::optional<SessionKeys> finish(const KeyPair& keys, ResponseBody answer) const;

  private:
    X25519PrivateKey ephemeral_;
    Transcript transcript_;
};

// A first message of somebody else's, opened as far as it tells who that is.
struct ReceivedInitiation {
    uint32_t number;  // the sender's, for the keys to come
    X25519PublicKey ephemeral;
    X25519PublicKey peer;
    Transcript transcript;

    static std::optional<ReceivedInitiation> open(const X25519PrivateKey& own,
                                                  const X25519PublicKey& own_public,
                                                  InitiationBody message);

    // When it was sent, if it is that peer's own.
    std::optional<Timestamp> verify(const KeyPair& keys, InitiationBody message);

    // Writes the answer.
    std::optional<SessionKeys> answer(const KeyPair& keys, uint32_t number, ResponseBody out) &&;
};

}  // namespace torvale::wireguard
