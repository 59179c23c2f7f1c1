#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"

namespace torvale::mieru {

// How many segments may be on their way at a time: CUBIC, counted in segments.
class Congestion {
  public:
    static constexpr uint32_t kLeast = 16;
    static constexpr uint32_t kMost = 4096;

    uint32_t window() const { return window_; }

    void on_ack(Clock::time_point now);  // for each segment
    void on_loss(Clock::time_point now);
    void on_silence();  // a segment's time is over

  private:
    uint32_t window_ = kLeast;
    uint32_t last_peak_ = 0;
    uint32_t acks_ = 0;                           // since the last loss
    std::optional<Clock::time_point> loss_ = {};  // absent: as many more as arrive
};

// Learns how long an answer takes, and from that when a segment must be lost.
class RoundTrip {
  public:
    // The answer to a repeated segment may have been meant for its first copy: then it comes early.
    void add(Clock::duration sample, bool is_repeated);

    // How long the answer to a segment takes at most while the peer is there; longer each time that
    // it didn't come.
    Clock::duration longest_usual(unsigned failures) const;

    // After what time a segment that was sent so many times says that nobody is there.
    Clock::duration patience(unsigned times_sent) const;

  private:
    using Seconds = std::chrono::duration<double>;

    std::optional<Seconds> usual_;
    Seconds variation_{0};
};

}  // namespace torvale::mieru
