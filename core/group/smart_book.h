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
#include "group/doubts.h"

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
        MemberOrNetwork,
        Destination,  // the member's server doesn't take anybody there
    };
    struct Failure {
        std::string member;
        std::string destination;  // empty: not known
        Clock::time_point began;
        Clock::time_point ended;
        Blame blame = Blame::Member;
        bool had_connected = false;  // and then nothing came
    };
    void failed(const Failure& failure);

    // What a test has shown, of the member and not of the network.
    void failed(std::string_view member);
    void succeeded(std::string_view member);

    // How long it took to connect, and until a destination answered, if that is known.
    void connected(std::string_view member, Clock::duration elapsed);
    void answered(std::string_view member, std::string_view destination,
                  std::optional<Clock::duration> elapsed);

    // Members that have failed should be tested: `test` is called for the first one, and whoever
    // does it takes the names until there are none.
    void test_failed_ones_by(std::function<void()> test) { test_ = std::move(test); }
    std::set<std::string> take_suspects();

    // Somebody has answered, whoever it was, this long after he was asked.
    void network_works(Clock::duration elapsed) { doubts_.answered(elapsed); }
    bool has_seen_answer_since(Clock::time_point then) const { return doubts_.is_answered(then); }

    void forget() {
        members_.clear();
        destinations_.clear();
        doubts_.forget();
    }

    // Milliseconds on top of a member's delay.
    double penalty(std::string_view member) const;
    std::optional<Clock::duration> rests_for(std::string_view member) const;
    bool is_dead(std::string_view member) const;  // by the last test

    // Since it last answered, it was only tried in vain, for several sites. Without a network that
    // goes for all of them: so whoever answered last has every other turn.
    bool seems_silent(std::string_view member) const;
    std::string_view silent_one_with_a_turn() const;  // empty: none

    std::optional<Clock::duration> next_return() const;  // of a member that rests

    // How long a connection through it takes at most, as far as one can tell.
    std::optional<Clock::duration> patience(std::string_view member) const;

    // What the last hour has shown of a destination. Then it is forgotten, lest connections stay
    // where something better has come up since.
    struct Destination {
        Clock::time_point made;
        std::string member;  // that was used last; empty: none yet
        std::set<std::string, std::less<>> failed;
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
        bool is_dead = false;
        std::set<std::string, std::less<>> failed_destinations;
        std::set<std::string> silent_for;  // sites since it last answered
        std::optional<Average> connect;

        void settle(Clock::time_point now);
        void weigh(Clock::time_point now);
    };

    Member& member(std::string_view name);
    void blame(const Failure& failure);
    void record_failure(std::string_view name, Clock::duration cost);
    Destination& destination(std::string_view name);
    void note(std::string_view destination, std::string_view member);

    const Settings settings_;
    std::map<std::string, Member, std::less<>> members_;
    std::map<std::string, Destination, std::less<>> destinations_;
    Doubts doubts_;
    std::string last_answered_;
    bool is_its_turn_ = false;  // another one was tried since, in vain
    std::set<std::string> suspects_;
    std::function<void()> test_;
    bool is_testing_ = false;
};

}  // namespace torvale
