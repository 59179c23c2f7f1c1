#pragma once

#include "quic/congestion.h"

namespace torvale::quic {

// The plain old way: one datagram more for each round trip, half the window after a loss.
class Reno final : public CongestionController {
  public:
    explicit Reno(size_t datagram_size) : datagram_size_(datagram_size) {}

    void acked(const SentPacket& packet, const RoundTrip&, Clock::time_point) override;
    void congested(Clock::time_point sent, bool persistent, Clock::time_point now) override;
    void ran_dry(uint64_t in_flight) override { is_full_ = 2 * in_flight >= window_; }
    void sent(const SentPacket&, uint64_t) override { is_full_ = true; }
    void set_datagram_size(size_t size) override { datagram_size_ = size; }
    uint64_t window() const override { return window_; }

  private:
    size_t datagram_size_;
    uint64_t window_ = 40960;
    uint64_t threshold_ = UINT64_MAX;  // where careful growth begins
    uint64_t acked_bytes_ = 0;         // since the last careful growth
    bool is_full_ = true;              // else the window is larger than what is needed
    std::optional<Clock::time_point> recovery_;
};

}  // namespace torvale::quic
