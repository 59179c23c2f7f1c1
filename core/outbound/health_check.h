#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "async/sync.h"
#include "base/clock.h"
#include "outbound/entry.h"
#include "outbound/probe.h"
#include "regex/pattern.h"

namespace torvale {

// Tests the members of a group or the nodes of a provider again and again. A lazy check rests while
// nobody uses them.
class HealthCheck {
  public:
    struct Target {
        Probe probe;
        std::vector<Pattern> filter;  // only names that match one of them; empty: all
    };
    struct Members {
        uint64_t version = 0;  // another one means other members
        std::vector<EntryPtr> list;
    };
    struct Settings {
        std::chrono::seconds interval{0};  // 0: only when asked
        bool lazy = false;
    };
    using Test = std::function<Task<Result<Health::Measured>>(EntryPtr, Probe)>;

    // Tests of several members, as far as they were in vain.
    struct Round {
        struct Failure {
            EntryPtr member;
            std::string url;
        };
        Clock::time_point began = Clock::now();
        std::vector<Failure> failures;
    };

    // `finished` is called after each round.
    HealthCheck(std::function<Members()> members, Settings settings, Test test,
                std::function<void(const Round&)> finished)
        : members_(std::move(members)),
          settings_(settings),
          test_(std::move(test)),
          finished_(std::move(finished)) {}

    // Whoever shares a target shares its tests. A check without an interval takes the one given.
    void add_target(Target target, std::chrono::seconds interval);
    const std::vector<Target>& targets() const { return targets_; }

    void used() { last_use_ = Clock::now(); }
    // Also when it is lazy, or before it runs at all.
    void run_now() {
        is_wanted_ = true;
        wanted_.wake_all();
    }

    Task<> run_periodically();
    Task<> run_once();

  private:
    bool is_due() const;
    Task<> test_all(const Target* target, const std::vector<EntryPtr>* members, Round* round);

    const std::function<Members()> members_;
    Settings settings_;
    const Test test_;
    const std::function<void(const Round&)> finished_;
    std::vector<Target> targets_;
    std::optional<Clock::time_point> last_use_;
    struct Run {
        Clock::time_point end;
        uint64_t members;
    };
    std::optional<Run> last_run_;
    Mutex running_;
    bool is_wanted_ = false;
    WaitList wanted_;
};

}  // namespace torvale
