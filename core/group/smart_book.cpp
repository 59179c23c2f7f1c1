#include "group/smart_book.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace torvale {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;
using Millis = std::chrono::duration<double, std::milli>;

constexpr Seconds kHalfLife = 10min;
constexpr auto kLevelTime = 10s;  // after which a member that rested is trusted a little more
constexpr auto kDestinationLife = 1h;
constexpr size_t kMostDestinations = 4096;
constexpr size_t kSilentSites = 2;  // one alone may have failed by itself

double weight_after(Clock::duration age) {
    return std::exp2(-Seconds(std::max<Clock::duration>(age, 0s)) / kHalfLife);
}

template <class Map>
const typename Map::mapped_type* find_in(const Map& map, std::string_view key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}

}  // namespace

void SmartBook::Average::add(double value) {
    deviation = 0.75 * deviation + 0.25 * std::abs(mean - value);
    mean = 0.875 * mean + 0.125 * value;
}

void SmartBook::Member::weigh(Clock::time_point now) {
    const double factor = weight_after(now - weighed);
    successes *= factor;
    failures *= factor;
    weighed = now;
}

void SmartBook::Member::settle(Clock::time_point now) {
    if (resting_until) {
        if (now < *resting_until) return;
        level_since = std::exchange(resting_until, {});
    }
    if (!level_since) return;
    const auto periods = (now - *level_since) / kLevelTime;
    if (periods >= level) {
        level = 0;
        level_since.reset();
    } else {
        level -= uint32_t(periods);
        *level_since += periods * kLevelTime;
    }
}

SmartBook::Member& SmartBook::member(std::string_view name) {
    const auto found = members_.find(name);
    if (found != members_.end()) return found->second;
    return members_.emplace(name, Member{.weighed = Clock::now()}).first->second;
}

void SmartBook::record_failure(std::string_view name, Clock::duration cost) {
    const auto now = Clock::now();
    Member& one = member(name);
    one.settle(now);
    if (one.resting_until) return;
    one.weigh(now);
    one.failures += 1;
    const double millis = Millis(cost).count();
    one.cost = one.cost ? *one.cost + (millis - *one.cost) * 0.125 : millis;
    if (++one.failures_in_row < settings_.most_failures) return;
    ++one.level;
    one.resting_until = now + std::min<Clock::duration>(30s * one.level, 300s);
    one.level_since.reset();
    one.is_on_probation = true;
    one.failures_in_row = 0;
    one.failed_destinations.clear();
}

void SmartBook::failed(std::string_view name) {
    record_failure(name, settings_.failure_cost);
    member(name).is_dead = true;
}

void SmartBook::succeeded(std::string_view name) {
    const auto now = Clock::now();
    Member& one = member(name);
    one.settle(now);
    if (one.is_on_probation && !one.resting_until) {
        one.successes = one.failures = 0;
        one.is_on_probation = false;
    }
    one.weigh(now);
    one.is_dead = false;
    one.successes += 1;
    one.failures_in_row = 0;
}

void SmartBook::failed(const Failure& failure) {
    if (failure.blame == Blame::Destination) return note(failure.destination, failure.member);
    suspects_.insert(failure.member);
    auto& sites = member(failure.member).silent_for;
    if (!failure.destination.empty() && sites.size() < kSilentSites)
        sites.insert(failure.destination);
    is_its_turn_ = failure.member != last_answered_;
    const auto count = [this, failure] { blame(failure); };
    if (failure.blame == Blame::Member)
        count();
    else if (failure.had_connected)
        doubts_.kept_silent(failure.began, count);
    else
        doubts_.failed(failure.began, failure.ended, count);
    if (test_ && !std::exchange(is_testing_, true)) test_();
}

std::set<std::string> SmartBook::take_suspects() {
    is_testing_ = !suspects_.empty();
    return std::exchange(suspects_, {});
}

void SmartBook::blame(const Failure& failure) {
    if (!failure.destination.empty()) {
        note(failure.destination, failure.member);
        auto& destinations = member(failure.member).failed_destinations;
        const bool is_new = destinations.size() < kMostDestinations &&
                            destinations.emplace(failure.destination).second;
        if (!is_new || destinations.size() < 2) return;  // it may well be the destination's fault
    }
    record_failure(failure.member, failure.ended - failure.began);
}

SmartBook::Destination& SmartBook::destination(std::string_view name) {
    const auto now = Clock::now();
    const auto found = destinations_.find(name);
    if (found != destinations_.end()) {
        if (now - found->second.made >= kDestinationLife) found->second = {.made = now};
        return found->second;
    }
    if (destinations_.size() >= kMostDestinations)
        std::erase_if(destinations_,
                      [&](const auto& one) { return now - one.second.made >= kDestinationLife; });
    if (destinations_.size() >= kMostDestinations)
        destinations_.erase(std::ranges::min_element(
            destinations_, {}, [](const auto& one) { return one.second.made; }));
    return destinations_.emplace(name, Destination{.made = now}).first->second;
}

void SmartBook::note(std::string_view name, std::string_view member) {
    constexpr size_t kEnough = 3;
    if (name.empty()) return;
    Destination& one = destination(name);
    one.failed.emplace(member);
    if (one.failed.size() < kEnough || one.preferred) return;
    const std::string* best = nullptr;
    double shortest = INFINITY;
    for (const auto& [other, latency] : one.latencies)
        if (latency < shortest && one.failed.contains(other)) {
            best = &other;
            shortest = latency;
        }
    if (best) one.preferred = *best;
}

void SmartBook::connected(std::string_view name, Clock::duration elapsed) {
    const double millis = Millis(elapsed).count();
    Member& one = member(name);
    if (one.connect)
        one.connect->add(millis);
    else
        one.connect = {millis, millis / 2};
}

void SmartBook::answered(std::string_view name, std::string_view destination,
                         std::optional<Clock::duration> elapsed) {
    network_works(elapsed.value_or(Clock::duration::max()));
    succeeded(name);
    member(name).failed_destinations.clear();
    member(name).silent_for.clear();
    last_answered_ = name;
    const auto found = destinations_.find(destination);
    if (found == destinations_.end() || !elapsed) return;
    const double millis = Millis(*elapsed).count();
    const auto [latency, is_new] = found->second.latencies.try_emplace(std::string(name), millis);
    if (!is_new) latency->second = 0.875 * latency->second + 0.125 * millis;
}

double SmartBook::penalty(std::string_view name) const {
    const Member* one = find_in(members_, name);
    if (!one || !one->cost) return 0;
    const double factor = weight_after(Clock::now() - one->weighed);
    return *one->cost * one->failures * factor / (one->successes * factor + 1);
}

std::optional<Clock::duration> SmartBook::rests_for(std::string_view name) const {
    const Member* one = find_in(members_, name);
    if (!one || !one->resting_until) return {};
    const auto left = *one->resting_until - Clock::now();
    return left > left.zero() ? std::optional(left) : std::nullopt;
}

bool SmartBook::is_dead(std::string_view name) const {
    const Member* one = find_in(members_, name);
    return one && one->is_dead;
}

bool SmartBook::seems_silent(std::string_view name) const {
    const Member* one = find_in(members_, name);
    return one && one->silent_for.size() >= kSilentSites;
}

std::string_view SmartBook::silent_one_with_a_turn() const {
    return is_its_turn_ && seems_silent(last_answered_) ? last_answered_ : std::string_view();
}

std::optional<Clock::duration> SmartBook::next_return() const {
    std::optional<Clock::duration> next;
    for (const auto& [name, member] : members_)
        if (const auto rest = rests_for(name)) next = std::min(next.value_or(*rest), *rest);
    return next;
}

std::optional<Clock::duration> SmartBook::patience(std::string_view name) const {
    const Member* one = find_in(members_, name);
    if (!one || !one->connect) return {};
    constexpr Clock::duration kLeast = 200ms;  // a steady member isn't late after an odd moment
    return std::max(kLeast, std::chrono::duration_cast<Clock::duration>(
                                Millis(one->connect->mean + 4 * one->connect->deviation)));
}

const SmartBook::Destination* SmartBook::find(std::string_view destination) const {
    const Destination* one = find_in(destinations_, destination);
    return one && Clock::now() - one->made < kDestinationLife ? one : nullptr;
}

void SmartBook::used(std::string_view name, std::string_view member) {
    destination(name).member = member;
}

}  // namespace torvale
