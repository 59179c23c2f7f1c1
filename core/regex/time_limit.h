#pragma once

#include <chrono>
#include <optional>

#include "base/thread_time.h"

namespace torvale {

// How long searches may take. Time in which other threads had the processor doesn't count; asking
// for that takes longer, so it is only done once a search seems to be late.
class TimeLimit {
  public:
    explicit TimeLimit(std::chrono::nanoseconds length)
        : length_(length), seems_over_(Time::now() + length) {}

    bool is_over() {
        if (Time::now() <= seems_over_) return false;
        const auto used = thread_time();
        if (!over_) over_ = used + length_;
        return used > *over_;
    }

  private:
    using Time = std::chrono::steady_clock;  // of the machine, also where a test has its own

    const std::chrono::nanoseconds length_;
    const Time::time_point seems_over_;
    std::optional<std::chrono::nanoseconds> over_;
};

}  // namespace torvale
