#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "base/clock.h"
#include "crypto/hash.h"
#include "crypto/secret.h"
#include "net/buffer.h"
#include "proxy/openvpn/control_packet.h"

namespace torvale::openvpn {

// The keys that server and clients share beforehand, which keep strangers from talking to the
// server at all. Either only sign what is said, or hide it too.
struct SigningKeys {
    Hash hash;
    std::vector<uint8_t> outgoing;
    std::vector<uint8_t> incoming;
};
struct HidingKeys {
    Secret<32> outgoing_cipher;
    Secret<32> outgoing_mark;
    Secret<32> incoming_cipher;
    Secret<32> incoming_mark;
    std::vector<uint8_t> wrapped_key;  // for a server that gives each client its own; empty: none
};
using WrapKeys = std::variant<std::monostate, SigningKeys, HidingKeys>;

// Numbers of packets that have come, together with the sender's time: a number counts once, and
// those that are far or 15 seconds behind not at all.
class TimedReplayWindow {
  public:
    [[nodiscard]] bool take(uint32_t number, uint32_t time, Clock::time_point now);

  private:
    static constexpr size_t kWidth = 64;

    struct Slot {
        std::optional<Clock::time_point> came;
        bool is_expired = false;
    };

    void expire(Clock::time_point now);

    std::array<Slot, kWidth> slots_;  // the highest number first
    uint32_t highest_ = 0;            // 0: none has come
    uint32_t time_ = 0;
};

// Wraps and unwraps the control packets of one session.
class ControlWrap {
  public:
    explicit ControlWrap(const WrapKeys& keys) : keys_(keys) {}

    // Fails when its numbers are used up.
    Result<Buffer> wrap(const ControlPacket& packet);

    // Absent for what isn't the server's, or has come before.
    std::optional<ControlPacket> unwrap(Bytes packet, Clock::time_point now);

  private:
    const WrapKeys& keys_;  // of the node, which lives longer
    uint32_t last_number_ = 0;
    std::optional<uint32_t> time_;  // as all packets tell it
    TimedReplayWindow seen_;
};

}  // namespace torvale::openvpn
