/*
 * Compares the thread's processor time with the time passed since its last measurement, and keeps
 * both per thread.
 */
#include "async/load.h"

#include <chrono>
#include <ctime>

namespace torvale {

bool is_thread_loaded() {
    using Time = std::chrono::nanoseconds;
    constexpr Time kLeast = std::chrono::milliseconds(20);
    static thread_local Time began{}, worked{};
    static thread_local bool is_loaded = false;

    const auto read = [](clockid_t clock) {
        timespec time{};
        clock_gettime(clock, &time);
        return std::chrono::seconds(time.tv_sec) + Time(time.tv_nsec);
    };
    const Time now = read(CLOCK_MONOTONIC);
    // Too short a span says little, so the last answer stands.
    if (now - began < kLeast) return is_loaded;
    const Time work = read(CLOCK_THREAD_CPUTIME_ID);
    // More than three quarters: of 20 ms, 16 count as loaded (64 > 60), 15 don't.
    is_loaded = 4 * (work - worked) > 3 * (now - began);
    began = now;
    worked = work;
    return is_loaded;
}

}  // namespace torvale
