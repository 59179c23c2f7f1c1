#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <vector>

#include "async/sync.h"
#include "base/clock.h"
#include "group/entry.h"
#include "group/probe.h"

namespace torvale {

// Tests a list of members again and again. A lazy one rests while nobody uses them.
class HealthCheck {
  public:
    struct Settings {
        Probe probe;
        std::chrono::seconds interval{0};  // 0: only when asked
        bool lazy = false;
        uint32_t most_failures = 5;  // of dials in a row, before it looks without waiting
    };
    using Test = std::function<Task<Result<Health::Measured>>(EntryPtr, Probe)>;

    HealthCheck(std::vector<EntryPtr> members, Settings settings, Test test)
        : members_(std::move(members)), settings_(std::move(settings)), test_(std::move(test)) {}

    void used() { last_use_ = Clock::now(); }
    void dial_failed();
    void dial_succeeded() { failures_ = 0; }

    Task<> run_periodically();
    Task<> run_once();

  private:
    bool is_due() const;

    const std::vector<EntryPtr> members_;
    const Settings settings_;
    const Test test_;
    std::optional<Clock::time_point> last_use_;
    std::optional<Clock::time_point> last_end_;
    uint32_t failures_ = 0;
    Mutex running_;
    WaitList wanted_;  // now
};

}  // namespace torvale
