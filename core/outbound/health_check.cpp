#include "outbound/health_check.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "async/task_set.h"
#include "async/wait_for.h"
#include "regex/name_filter.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr size_t kAtOnce = 10;

// Trying thousands of names takes long. Members must not go on another thread, so that gets only
// their names.
Task<std::vector<EntryPtr>> choose(const HealthCheck::Target* target,
                                   const std::vector<EntryPtr>* members) {
    std::vector<std::string> names;
    for (const EntryPtr& member : *members)
        names.push_back(member->name);
    const auto places =
        co_await run_blocking([patterns = target->filter, names = std::move(names)] {
            NameFilter filter(patterns);
            std::vector<size_t> matching;
            for (size_t i = 0; i < names.size(); ++i)
                if (filter.matches(names[i])) matching.push_back(i);
            return matching;
        });
    std::vector<EntryPtr> chosen;
    for (const size_t place : places)
        chosen.push_back((*members)[place]);
    co_return chosen;
}

}  // namespace

void HealthCheck::add_target(Target target, std::chrono::seconds interval) {
    if (settings_.interval == 0s) settings_.interval = interval;
    const auto known = std::ranges::find(targets_, target.probe.url,
                                         [](const Target& one) { return one.probe.url; });
    if (known == targets_.end()) {
        targets_.push_back(std::move(target));
    } else if (target.filter.empty() || known->filter.empty()) {
        known->filter.clear();
    } else {
        std::ranges::move(target.filter, std::back_inserter(known->filter));
    }
}

bool HealthCheck::is_due() const {
    return !settings_.lazy || (last_use_ && Clock::now() - *last_use_ < settings_.interval);
}

Task<> HealthCheck::run_periodically() {
    const Clock::duration interval = settings_.interval > 0s ? settings_.interval : 24h * 365;
    if (settings_.interval > 0s) co_await run_once();
    for (auto next = Clock::now() + interval;;) {
        if (!is_wanted_) (void)co_await timeout(next - Clock::now(), wait_for(&wanted_));
        if (std::exchange(is_wanted_, false) || is_due()) co_await run_once();
        while (next <= Clock::now())
            next += interval;  // tests that take longer than that leave times out
    }
}

Task<> HealthCheck::run_once() {
    const auto turn = co_await running_.lock();
    for (Members members = members_(); !members.list.empty(); members = members_()) {
        if (last_run_ && last_run_->members == members.version &&
            Clock::now() - last_run_->end < 1s)
            co_return;
        std::erase_if(members.list, [](const EntryPtr& one) { return one->unsupported(); });
        const auto targets = targets_;
        Round round;
        for (const Target& target : targets)
            co_await test_all(&target, &members.list, &round);
        last_run_ = {Clock::now(), members.version};
        finished_(round);
    }
}

Task<> HealthCheck::test_all(const Target* target, const std::vector<EntryPtr>* members,
                             Round* round) {
    std::vector<EntryPtr> chosen = *members;
    if (!target->filter.empty()) chosen = co_await choose(target, members);
    TaskSet<Result<Health::Measured>> running;
    size_t started = 0;
    const auto start = [&] { running.start(test_(chosen[started++], target->probe)); };
    while (started < std::min(chosen.size(), kAtOnce))
        start();
    for (size_t finished = 0; finished < chosen.size(); ++finished) {
        const auto [place, result] = co_await running.next();
        if (!result) round->failures.push_back({chosen[place], target->probe.url});
        co_await Yield{};  // without a network, all fail at once
        if (started < chosen.size()) start();
    }
}

}  // namespace torvale
