#pragma once

#include <chrono>

namespace torvale {

// The time that a thread sees in place of the real one, while a loop with virtual time runs on it.
struct VirtualTime {
    std::chrono::steady_clock::time_point steady;
    std::chrono::system_clock::time_point wall;
};

// The core's one source of time. All code asks it, never the system, so that a test can let hours
// pass in a millisecond.
struct Clock {
    using duration = std::chrono::steady_clock::duration;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::steady_clock::time_point;
    static constexpr bool is_steady = true;

    static time_point now() {
        return replaced_by ? replaced_by->steady : std::chrono::steady_clock::now();
    }
    static std::chrono::system_clock::time_point wall() {
        return replaced_by ? replaced_by->wall : std::chrono::system_clock::now();
    }

    static inline thread_local constinit const VirtualTime* replaced_by = nullptr;
};

}  // namespace torvale
