#pragma once

#include <algorithm>

#include "netstack/time.h"

namespace torvale::netstack {

// How long the way to the peer and back takes (RFC 6298), and so when to give
// up on an answer.
class RoundTrip {
  public:
    void add(Time sample, Time now) {
        sample = std::max<Time>(sample, 1);
        if (is_known()) {
            const Time off = sample > mean_ ? sample - mean_ : mean_ - sample;
            deviation_ = (off + 3 * deviation_) / 4;
            mean_ = (sample + 7 * mean_) / 8;
        } else {
            mean_ = sample;
            deviation_ = sample / 2;
        }
        timeout_ = std::clamp(mean_ + std::max(4 * deviation_, kMillisecond), 300 * kMillisecond,
                              kLongestTimeout);
        if (sample < least_ || now - least_seen_ > 300 * kSecond) {
            least_ = sample;
            least_seen_ = now;
        }
    }

    bool is_known() const { return mean_ != 0; }
    Time mean() const { return mean_; }
    Time mean_or(Time guess) const { return is_known() ? mean_ : guess; }
    Time least() const { return least_; }  // `kNever` before the first sample

    // Doubled for each time that it has passed in vain.
    Time timeout(uint32_t doublings) const {
        return doublings >= 16 ? kLongestTimeout : std::min(timeout_ << doublings, kLongestTimeout);
    }

  private:
    static constexpr Time kLongestTimeout = 60 * kSecond;

    Time mean_ = 0;
    Time deviation_ = 0;
    Time timeout_ = kSecond;
    Time least_ = kNever;
    Time least_seen_ = 0;
};

}  // namespace torvale::netstack
