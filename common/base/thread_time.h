#pragma once

#include <chrono>
#include <ctime>

namespace torvale {

// How long the calling thread has worked. Time in which others had the processor doesn't count.
inline std::chrono::nanoseconds thread_time() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace torvale
