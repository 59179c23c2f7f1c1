#pragma once

#include <ngtcp2/ngtcp2.h>

#include <algorithm>
#include <optional>

#include "async/loop.h"

namespace torvale::quic {

inline constexpr size_t kLargestPacket = 1452;  // what most networks carry, less the headers below

// How large the packets of a connection may be. The library finds out once what the path carries,
// and never takes that back: this tells it to try again, and keeps packets small meanwhile.
class PacketSize {
  public:
    explicit PacketSize(bool probes) : probes_(probes) {}

    bool probes() const { return probes_; }
    void begin(Clock::time_point now);  // the handshake is done
    bool is_finding_out(Clock::time_point now) const;

    // What to count on, given what the library has found.
    size_t usable(size_t found) const {
        return narrowed_ ? std::min<size_t>(found, NGTCP2_MAX_UDP_PAYLOAD_SIZE) : found;
    }
    // Whether the library is to try larger packets once more.
    bool should_probe(size_t found, Clock::time_point now);

    // `is_silent`: the peer has acknowledged nothing for long. `large_arrival`: when the latest
    // packet left that was large and arrived.
    void follow(bool is_silent, Clock::time_point large_arrival, Clock::time_point now);

    // Of the packet that leaves next.
    size_t most(Clock::time_point now) const {
        return !narrowed_ || now >= next_try_ ? kLargestPacket : NGTCP2_MAX_UDP_PAYLOAD_SIZE;
    }
    void sent(size_t size, Clock::time_point now);

  private:
    const bool probes_;
    std::optional<Clock::time_point> begun_;
    Clock::time_point next_probe_{};
    std::optional<Clock::time_point> narrowed_;  // when the path began to carry less than it did
    Clock::time_point next_try_{};               // whether it does again
    Clock::duration between_tries_{};
};

}  // namespace torvale::quic
