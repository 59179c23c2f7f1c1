/*
 * Counts a wait down in steps of 250 ms, leaving out those that took 500 ms or longer.
 */
#include "link/patience.h"

#include <chrono>

#include "async/runtime.h"

namespace torvale {

Task<> be_patient(Clock::duration time) {
    constexpr auto kStep = std::chrono::milliseconds(250);
    // The time is rounded up to whole steps: 600 ms take three, so 750 ms.
    while (time > Clock::duration(0)) {
        const auto start = Clock::now();
        co_await sleep(kStep);
        if (Clock::now() - start < 2 * kStep) time -= kStep;
    }
}

}  // namespace torvale
