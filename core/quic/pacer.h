#pragma once

#include <algorithm>

#include "quic/congestion.h"

namespace torvale::quic {

// Spreads what a connection sends over time: a bucket of bytes that fills at the controller's pace.
class Pacer {
  public:
    // How many bytes may leave now; 0: nothing before `next`. A millisecond's worth is let out at a
    // time, as anything less costs more than it brings.
    uint64_t budget(CongestionController::Pace pace, Clock::time_point now) {
        const double rate = std::max<double>(double(pace.rate), 1);
        // Timers come late on a busy machine. What that held back follows at once: it would else
        // look as if the way were slower.
        double most = double(pace.burst);
        if (next_ != Clock::time_point{})
            most += rate * seconds(std::clamp<Clock::duration>(now - next_, {}, kMostLate));
        next_ = {};
        level_ = std::min(level_ + rate * seconds(now - filled_), most);
        filled_ = now;
        const double needed = std::min(std::max(rate / 1000, kLeast), double(pace.burst));
        if (level_ >= needed) return uint64_t(level_);
        next_ = now + std::chrono::nanoseconds(int64_t((needed - level_) / rate * 1e9) + 1);
        return 0;
    }
    Clock::time_point next() const { return next_; }

    void spend(uint64_t size) { level_ -= double(size); }

  private:
    static constexpr double kLeast = 1500;  // one datagram
    static constexpr auto kMostLate = std::chrono::milliseconds(50);

    static double seconds(Clock::duration length) {
        return std::chrono::duration<double>(length).count();
    }

    double level_ = 1e9;  // full
    Clock::time_point filled_{};
    Clock::time_point next_{};
};

// For controllers that name no pace: a little faster than a window in each round trip.
inline CongestionController::Pace pace_of(uint64_t window, Clock::duration round_trip,
                                          size_t datagram_size) {
    const double seconds = std::max(std::chrono::duration<double>(round_trip).count(), 0.000'001);
    const double rate = 1.25 * double(window) / seconds;
    const double burst =
        std::clamp(rate * 0.002, 10.0 * double(datagram_size), 256.0 * double(datagram_size));
    return {uint64_t(rate), uint64_t(burst)};
}

}  // namespace torvale::quic
