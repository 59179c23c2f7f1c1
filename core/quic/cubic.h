#pragma once

#include "quic/congestion.h"

namespace torvale::quic {

// CUBIC (RFC 9438): after a loss the window comes back to where it was along a cubic curve, slowly
// near that point and fast beyond it, whatever the round trip is.
class Cubic final : public CongestionController {
  public:
    explicit Cubic(size_t datagram_size) : datagram_size_(datagram_size) {}

    void sent(const SentPacket&, uint64_t) override { is_full_ = true; }
    void ran_dry(uint64_t in_flight) override { is_full_ = 2 * in_flight >= window_; }
    void acked(const SentPacket& packet, const RoundTrip& trip, Clock::time_point now) override;
    void congested(Clock::time_point sent, bool persistent, Clock::time_point now) override;
    void set_datagram_size(size_t size) override { datagram_size_ = size; }
    uint64_t window() const override { return window_; }

  private:
    size_t datagram_size_;
    uint64_t window_ = 40960;
    uint64_t threshold_ = UINT64_MAX;  // where careful growth begins
    bool is_full_ = true;              // else the window is larger than what is needed

    double widest_ = 0;  // the window before the last loss, in datagrams
    double reno_ = 0;    // the window that the plain old way would have by now, in datagrams
    double growth_ = 0;  // not yet enough for a byte
    std::optional<Clock::time_point> recovery_;
    std::optional<Clock::time_point> epoch_;  // when the curve began
    Clock::duration to_widest_{};             // from there
};

}  // namespace torvale::quic
