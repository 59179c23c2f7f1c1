#pragma once

#include <atomic>
#include <chrono>

#include "base/clock.h"

namespace torvale {

// Says when a line of the log is due that tells of a lasting trouble: what thousands of connections
// run into at once would otherwise fill the log. Usable from any thread.
class OnceAMinute {
  public:
    bool is_due() {
        const auto now = Clock::now();
        auto last = last_.load(std::memory_order_relaxed);
        return now - last >= std::chrono::minutes(1) && last_.compare_exchange_strong(last, now);
    }

  private:
    std::atomic<Clock::time_point> last_ = Clock::time_point(-std::chrono::minutes(1));
};

}  // namespace torvale
