#pragma once

#include <array>
#include <cstdint>

#include "quic/congestion.h"

namespace torvale::quic {

// Sends at a rate that both ends have agreed on, whatever gets lost, and a little faster where much
// is lost, so that the rate arrives.
class Brutal final : public CongestionController {
  public:
    // In bytes a second.
    Brutal(uint64_t rate, size_t datagram_size, Clock::time_point now)
        : rate_(rate), datagram_size_(datagram_size), start_(now) {}

    void acked(const SentPacket&, const RoundTrip& trip, Clock::time_point now) override;
    void lost(const SentPacket&, Clock::time_point now) override;
    void end_acks(uint64_t, Clock::time_point now) override { judge(now); }
    void set_datagram_size(size_t size) override { datagram_size_ = size; }
    uint64_t window() const override;
    std::optional<Pace> pace() const override;

  private:
    struct Second {
        int64_t number = -1;
        uint64_t acked = 0;
        uint64_t lost = 0;
    };

    int64_t second_of(Clock::time_point now) const;
    Second& at(Clock::time_point now);
    void judge(Clock::time_point now);

    const uint64_t rate_;
    size_t datagram_size_;
    const Clock::time_point start_;
    std::array<Second, 5> seconds_;
    double arriving_ = 1;  // the share of packets that arrive
    Clock::duration round_trip_{};
};

}  // namespace torvale::quic
