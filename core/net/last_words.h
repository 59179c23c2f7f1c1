#pragma once

#include <chrono>
#include <cstddef>

#include "async/loop.h"
#include "async/task.h"

namespace torvale {

// For a stream that is about to be reset, which takes back what the peer hasn't received yet. Waits
// as long as `left`, which counts that, gets smaller, and for `patience` where it doesn't.
template <class Left>
Task<> until_delivered(Left left, Clock::duration patience) {
    auto deadline = Clock::now() + patience;
    for (size_t before = left(); before > 0 && Clock::now() < deadline;) {
        co_await sleep(std::chrono::milliseconds(10));  // nobody tells when it has arrived
        const size_t now = left();
        if (now < before) deadline = Clock::now() + patience;
        before = now;
    }
}

}  // namespace torvale
