#include "group/health_check.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr size_t kAtOnce = 10;

Task<> asked(WaitList* list) {
    co_await list->wait();
}

}  // namespace

void HealthCheck::dial_failed() {
    if (++failures_ < settings_.most_failures) return;
    failures_ = 0;
    wanted_.wake_all();
}

bool HealthCheck::is_due() const {
    return !settings_.lazy || (last_use_ && Clock::now() - *last_use_ < settings_.interval);
}

Task<> HealthCheck::run_periodically() {
    const Clock::duration interval =
        settings_.interval > 0s ? settings_.interval : Clock::duration::max();
    if (settings_.interval > 0s) co_await run_once();
    auto next = Clock::now() + std::min<Clock::duration>(interval, 24h * 365);
    for (;;) {
        const auto woken = co_await race(asked(&wanted_), sleep(next - Clock::now()));
        const bool is_tick = woken.index() == 1;
        if (is_tick) next += std::min<Clock::duration>(interval, 24h * 365);
        if (!is_tick || is_due()) co_await run_once();
    }
}

Task<> HealthCheck::run_once() {
    const auto turn = co_await running_.lock();
    if (last_end_ && Clock::now() - *last_end_ < 1s) co_return;
    TaskSet<Result<Health::Measured>> running;
    size_t started = 0;
    const auto start = [&] { running.start(test_(members_[started++], settings_.probe)); };
    while (started < std::min(members_.size(), kAtOnce))
        start();
    for (size_t finished = 0; finished < members_.size(); ++finished) {
        (void)co_await running.next();  // it is in the member's health
        if (started < members_.size()) start();
    }
    last_end_ = Clock::now();
}

}  // namespace torvale
