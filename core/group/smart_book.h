#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"

namespace torvale {

// What a smart group has learned of its members: how often they fail, what that costs, and which
// services they don't reach. Old news counts less and less.
class SmartBook {
  public:
    struct Settings {
        std::chrono::milliseconds failure_cost{5000};
        uint32_t most_failures = 5;  // in a row, before a member has to rest
    };
    explicit SmartBook(Settings settings) : settings_(settings) {}

    enum class Blame : uint8_t {
        Member,
        MemberOrNetwork,  // counts against the member as soon as anybody else answers
        Destination,      // the member's server doesn't take anybody there
    };
    struct Failure {
        std::string member;
        std::string destination;  // empty: not known
        Clock::duration cost{};
        Blame blame = Blame::Member;
    };
    void failed(Failure failure);

    // What a test has shown.
    void failed(std::string_view member) { record_failure(member, settings_.failure_cost); }
    void succeeded(std::string_view member);

    // How long it took to connect, and until a destination answered, if that is known.
    void connected(std::string_view member, Clock::duration elapsed);
    void answered(std::string_view member, std::string_view destination,
                  std::optional<Clock::duration> elapsed);

    // Members that have failed should be tested: `test` is called for the first one, and whoever
    // does it takes the names until there are none. He also says when nobody answers at all.
    void test_failed_ones_by(std::function<void()> test) { test_ = std::move(test); }
    std::set<std::string> take_suspects();
    void blame_network() { doubtful_.clear(); }

    void forget() {
        members_.clear();
        destinations_.clear();
        doubtful_.clear();
    }

    // Milliseconds on top of a member's delay.
    double penalty(std::string_view member) const;
    std::optional<Clock::duration> rests_for(std::string_view member) const;
    std::optional<Clock::duration> next_return() const;  // of a member that rests

    // How long a connection through it takes at most, as far as one can tell.
    std::optional<Clock::duration> patience(std::string_view member) const;

    // A destination that was reached lately.
    struct Destination {
        Clock::time_point last_use;
        std::string member;  // that was used last
        std::vector<std::string> failed;
        std::optional<std::string> preferred;                  // once three have failed
        std::map<std::string, double, std::less<>> latencies;  // milliseconds
    };
    const Destination* find(std::string_view destination) const;
    void used(std::string_view destination, std::string_view member);

  private:
    struct Average {
        double mean;
        double deviation;
        void add(double value);
    };
    struct Member {
        std::optional<double> cost;
        double successes = 0;
        double failures = 0;
        Clock::time_point weighed;  // when both were right
        uint32_t failures_in_row = 0;
        uint32_t level = 0;  // how long the next rest will be
        std::optional<Clock::time_point> resting_until;
        std::optional<Clock::time_point> level_since;
        bool is_on_probation = false;
        std::set<std::string, std::less<>> failed_destinations;
        std::optional<Average> connect;

        void settle(Clock::time_point now);
        void weigh(Clock::time_point now);
    };

    Member& member(std::string_view name);
    void blame(const Failure& failure);
    void record_failure(std::string_view name, Clock::duration cost);
    void note(std::string_view destination, std::string_view member);

    const Settings settings_;
    std::map<std::string, Member, std::less<>> members_;
    std::map<std::string, Destination, std::less<>> destinations_;
    std::vector<Failure> doubtful_;  // they may be the network's
    std::set<std::string> suspects_;
    std::function<void()> test_;
    bool is_testing_ = false;
};

}  // namespace torvale
