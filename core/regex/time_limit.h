#pragma once

#include <chrono>
#include <ctime>
#include <optional>

namespace torvale {

// How long searches may take. Time in which other threads had the processor doesn't count; asking
// for that takes longer, so it is only done once a search seems to be late.
class TimeLimit {
  public:
    explicit TimeLimit(std::chrono::nanoseconds length)
        : length_(length), seems_over_(Time::now() + length) {}

    bool is_over() {
        if (Time::now() <= seems_over_) return false;
        const auto used = used_by_thread();
        if (!over_) over_ = used + length_;
        return used > *over_;
    }

  private:
    using Time = std::chrono::steady_clock;  // of the machine, also where a test has its own

    static std::chrono::nanoseconds used_by_thread() {
        timespec used{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
        return std::chrono::seconds(used.tv_sec) + std::chrono::nanoseconds(used.tv_nsec);
    }

    const std::chrono::nanoseconds length_;
    const Time::time_point seems_over_;
    std::optional<std::chrono::nanoseconds> over_;
};

}  // namespace torvale
