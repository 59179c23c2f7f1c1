#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "base/clock.h"

namespace torvale::quic {

// What is known of the way to the peer.
struct RoundTrip {
    Clock::duration latest{};
    Clock::duration smoothed{};  // 0: no sample yet
    Clock::duration shortest{};
};

struct PacketCounts {
    uint64_t sent = 0;  // but for those that only acknowledge
    uint64_t lost = 0;
};

struct SentPacket {
    int64_t number;
    size_t size;
    Clock::time_point sent;
};

// Decides how much one connection may have under way, and how fast it leaves. It only counts: it is
// told what happened and when, and its answers follow from that alone. Sizes are in bytes.
class CongestionController {
  public:
    virtual ~CongestionController() = default;

    // `in_flight` is everywhere what was sent and is neither acknowledged nor lost.
    virtual void sent(const SentPacket&, uint64_t /*in_flight*/) {}
    virtual void acked(const SentPacket&, const RoundTrip&, Clock::time_point /*now*/) {}
    virtual void lost(const SentPacket&, Clock::time_point /*now*/) {}

    // After all that one acknowledgement has told.
    virtual void end_acks(uint64_t /*in_flight*/, Clock::time_point /*now*/) {}

    // Packets were lost, the last of them sent at `sent`. `persistent`: nothing has come through
    // for so long that what was learned no longer counts.
    virtual void congested(Clock::time_point /*sent*/, bool /*persistent*/,
                           Clock::time_point /*now*/) {}

    // The window had room, but there was nothing to send.
    virtual void ran_dry(uint64_t /*in_flight*/) {}

    virtual void set_datagram_size(size_t size) = 0;
    virtual uint64_t window() const = 0;

    struct Pace {
        uint64_t rate;   // bytes a second
        uint64_t burst;  // that may leave at once
    };
    // Nothing: as fast as the window and the round trip suggest.
    virtual std::optional<Pace> pace() const { return {}; }
};

// Makes the controller of a new connection.
using ControllerFactory = std::function<std::unique_ptr<CongestionController>(
    Clock::time_point now, size_t datagram_size)>;

}  // namespace torvale::quic
