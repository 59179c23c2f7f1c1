#include "group/smart_choice.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>

#include "log/log.h"
#include "regex/shared_time.h"

namespace torvale {
namespace {

SmartBook::Settings settings_of(const GroupConfig& config) {
    SmartBook::Settings settings;
    if (config.timeout) settings.failure_cost = std::chrono::milliseconds(config.timeout);
    if (config.max_failed_times) settings.most_failures = config.max_failed_times;
    return settings;
}

bool has_failed(const SmartBook::Destination* known, const Entry& member) {
    return known && known->failed.contains(member.name);
}

}  // namespace

SmartChoice::SmartChoice(const GroupConfig& config)
    : tolerance_(config.tolerance), book_(settings_of(config)) {
    for (const auto& [text, factor] : config.priorities) {
        auto pattern = compile_profile_pattern(text);
        if (pattern)
            factors_.emplace_back(std::move(*pattern), factor);
        else
            log_warning("proxy group {}: policy-priority: {}", config.name, pattern.error().text());
    }
}

void SmartChoice::learn_members(const ChoiceInput& input) {
    if (version_ == input.version) return;
    version_ = input.version;
    delays_.clear();
    places_.clear();
    if (!factors_.empty()) learn_factors(input.members);
    for (const EntryPtr& member : input.members) {
        double delay = member->health.usual_delay(input.url).value_or(kNone);
        if (!factors_.empty()) delay /= known_factors_.at(member->name);
        places_.emplace(member->name, delays_.size());
        delays_.push_back(delay);
    }
    by_delay_.resize(delays_.size());
    std::iota(by_delay_.begin(), by_delay_.end(), 0);
    std::ranges::sort(by_delay_, {}, [&](size_t i) { return std::pair(delays_[i], i); });
}

void SmartChoice::learn_factors(std::span<const EntryPtr> members) {
    if (known_factors_.size() > 2 * members.size()) known_factors_.clear();
    const SharedTime time;
    TimeLimit limit{std::chrono::seconds(1)};  // of all together, also where each is quick
    for (const EntryPtr& member : members) {
        const auto [known, is_new] = known_factors_.try_emplace(member->name, 1);
        if (!is_new || limit.is_over()) continue;
        const auto found = std::ranges::find_if(
            factors_, [&](const auto& one) { return one.first.matches(member->name); });
        if (found != factors_.end()) known->second = found->second;
    }
}

std::optional<size_t> SmartChoice::place_of(std::string_view name) const {
    const auto found = places_.find(name);
    return found == places_.end() ? std::nullopt : std::optional(found->second);
}

double SmartChoice::score(const ChoiceInput& input, size_t place) const {
    const std::string& name = input.members[place]->name;
    return book_.rests_for(name) ? kNone : delays_[place] + book_.penalty(name);
}

// Without delays to go by: whoever hasn't failed there, doesn't seem silent, and doesn't rest or
// will be back first.
size_t SmartChoice::soonest(const ChoiceInput& input, const SmartBook::Destination* known) const {
    if (const auto turn = place_of(book_.silent_one_with_a_turn())) return *turn;
    using Rank = std::tuple<bool, bool, Clock::duration>;
    constexpr Rank kBest;
    Rank lowest(true, true, Clock::duration::max());
    size_t best = 0;
    for (size_t i = 0; i < input.members.size() && lowest != kBest; ++i) {
        const Entry& member = *input.members[i];
        const Rank rank(has_failed(known, member), book_.seems_silent(member.name),
                        book_.rests_for(member.name).value_or(Clock::duration::zero()));
        if (rank >= lowest) continue;
        lowest = rank;
        best = i;
    }
    return best;
}

size_t SmartChoice::rank(const ChoiceInput& input, const SmartBook::Destination* known) const {
    const auto failed = [&](size_t place) { return has_failed(known, *input.members[place]); };
    if (known) {
        const auto last = place_of(known->preferred.value_or(known->member));
        const std::string& name = input.members[last.value_or(0)]->name;
        if (last && !book_.rests_for(name) && !book_.is_dead(name) &&
            (known->preferred || !failed(*last)))
            return *last;
    }
    double lowest = kNone;
    size_t best = 0;
    for (const size_t place : by_delay_) {
        if (delays_[place] > lowest || delays_[place] == kNone) break;  // penalties only add
        const double own = failed(place) ? kNone : score(input, place);
        if (own < lowest || (own == lowest && place < best)) {
            lowest = own;
            best = place;
        }
    }
    if (lowest == kNone) return soonest(input, known);
    const auto current = place_of(best_);
    const bool stays =
        current && !failed(*current) && score(input, *current) <= lowest + tolerance_;
    return stays ? *current : best;
}

SmartChoice::Measured SmartChoice::measured(const ChoiceInput& input) {
    learn_members(input);
    if (delays_[by_delay_.front()] == kNone) return Measured::None;
    return delays_[by_delay_.back()] == kNone ? Measured::Some : Measured::All;
}

size_t SmartChoice::choose(const ChoiceInput& input) {
    learn_members(input);
    const auto pinned = input.pinned ? place_of(*input.pinned) : std::nullopt;
    if (pinned) return *pinned;
    const std::string destination = input.flow ? destination_key(*input.flow) : "";
    const size_t chosen = rank(input, destination.empty() ? nullptr : book_.find(destination));
    if (input.flow) {
        best_ = input.members[rank(input, nullptr)]->name;
        const bool is_guess = delays_[by_delay_.front()] == kNone;
        if (!destination.empty() && !is_guess) book_.used(destination, input.members[chosen]->name);
    }
    return chosen;
}

std::vector<size_t> SmartChoice::order_after(const ChoiceInput& input,
                                             const std::vector<std::string>& tried) {
    learn_members(input);
    // Those that were tested, those that weren't, and those that rest.
    struct Rank {
        bool rests;
        double score;
        Clock::duration rest;
        size_t place;

        auto operator<=>(const Rank&) const = default;
    };
    std::vector<Rank> ranks;
    for (size_t i = 0; i < input.members.size(); ++i) {
        const std::string& name = input.members[i]->name;
        if (std::ranges::count(tried, name) > 0) continue;
        const auto rest = book_.rests_for(name);
        ranks.push_back({rest.has_value(), rest ? kNone : delays_[i] + book_.penalty(name),
                         rest.value_or(Clock::duration::zero()), i});
    }
    std::ranges::sort(ranks, std::less());
    const auto current = std::ranges::find(ranks, place_of(best_), &Rank::place);
    if (current != ranks.end() && current->score < kNone &&
        current->score <= ranks.front().score + tolerance_)
        std::rotate(ranks.begin(), current, current + 1);
    std::vector<size_t> order;
    std::ranges::transform(ranks, std::back_inserter(order), &Rank::place);
    return order;
}

}  // namespace torvale
