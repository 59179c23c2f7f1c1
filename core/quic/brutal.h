#pragma once

#include <array>

#include "quic/congestion.h"

namespace torvale::quic {

// Sends at a fixed rate that both ends have agreed on, and faster by as much as is lost.
class Brutal final : public CongestionController {
  public:
    struct Style {
        double gain;  // of the window over what is under way
        uint64_t least_datagrams;
        uint64_t least_bytes;
        uint64_t extra_bytes;
        bool is_careful;  // takes the longer of the latest and the usual round trip
    };
    static constexpr Style kUsual{2.0, 1, 0, 1, false};
    static constexpr Style kFirstHysteria{1.5, 0, 1, 0, true};

    // `rate` is in bytes a second.
    Brutal(uint64_t rate, size_t datagram_size, Clock::time_point now, Style style = kUsual,
           Clock::duration round_trip = {})
        : rate_(rate),
          datagram_size_(datagram_size),
          start_(now),
          style_(style),
          round_trip_(round_trip) {}

    void acked(const SentPacket&, const RoundTrip& trip, Clock::time_point now) override;
    void lost(const SentPacket&, Clock::time_point now) override;
    void end_acks(uint64_t, Clock::time_point now) override { weigh(now); }
    void set_datagram_size(size_t size) override { datagram_size_ = size; }
    uint64_t window() const override;
    std::optional<Pace> pace() const override;

  private:
    struct Second {
        int64_t number = -1;  // since the start
        uint64_t acked = 0;
        uint64_t lost = 0;
    };

    int64_t second_of(Clock::time_point now) const;
    Second& current(Clock::time_point now);
    void weigh(Clock::time_point now);

    const uint64_t rate_;
    size_t datagram_size_;
    const Clock::time_point start_;
    const Style style_;
    Clock::duration round_trip_;
    std::array<Second, 5> seconds_;
    double ack_rate_ = 1;
};

}  // namespace torvale::quic
