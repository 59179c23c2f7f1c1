#include "group/smart_choice.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "log/log.h"

namespace torvale {
namespace {

SmartBook::Settings settings_of(const GroupConfig& config) {
    SmartBook::Settings settings;
    if (config.timeout) settings.failure_cost = std::chrono::milliseconds(config.timeout);
    if (config.max_failed_times) settings.most_failures = config.max_failed_times;
    return settings;
}

size_t lowest(const std::vector<double>& scores) {
    return size_t(std::ranges::min_element(scores) - scores.begin());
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

const std::vector<double>& SmartChoice::delays(const ChoiceInput& input) {
    if (delays_version_ == input.version && delays_.size() == input.members.size()) return delays_;
    delays_.clear();
    for (const EntryPtr& member : input.members) {
        double delay = member->health.usual_delay(input.url).value_or(kNone);
        for (const auto& [pattern, factor] : factors_)
            if (pattern.matches(member->name)) {
                delay /= factor;
                break;
            }
        delays_.push_back(delay);
    }
    delays_version_ = input.version;
    return delays_;
}

std::vector<double> SmartChoice::scores(const ChoiceInput& input) {
    std::vector<double> scores = delays(input);
    for (size_t i = 0; i < scores.size(); ++i) {
        const std::string& name = input.members[i]->name;
        scores[i] = book_.rests_for(name) ? kNone : scores[i] + book_.penalty(name);
    }
    return scores;
}

size_t SmartChoice::soonest(const ChoiceInput& input) const {
    size_t best = 0;
    auto shortest = Clock::duration::max();
    for (size_t i = 0; i < input.members.size(); ++i) {
        const auto rest = book_.rests_for(input.members[i]->name);
        if (!rest) return i;
        if (*rest < shortest) {
            shortest = *rest;
            best = i;
        }
    }
    return best;
}

size_t SmartChoice::rank(const ChoiceInput& input, const SmartBook::Destination* known) {
    const auto place_of = [&](const std::string& name) {
        return size_t(std::ranges::find(input.members, name, &Entry::name) - input.members.begin());
    };
    std::vector<double> scores = this->scores(input);
    if (known) {
        const size_t last = place_of(known->preferred.value_or(known->member));
        const auto has_failed = [&](size_t i) {
            return std::ranges::count(known->failed, input.members[i]->name) > 0;
        };
        if (last < scores.size() && !book_.rests_for(input.members[last]->name) &&
            (known->preferred || !has_failed(last)))
            return last;
        for (size_t i = 0; i < scores.size(); ++i)
            if (has_failed(i)) scores[i] = kNone;
    }
    const size_t best = lowest(scores);
    if (scores[best] == kNone) return soonest(input);
    const size_t current = place_of(best_);
    const bool stays = current < scores.size() && scores[current] <= scores[best] + tolerance_;
    return stays ? current : best;
}

size_t SmartChoice::choose(const ChoiceInput& input) {
    if (input.pinned)
        for (size_t i = 0; i < input.members.size(); ++i)
            if (input.members[i]->name == *input.pinned && !book_.rests_for(*input.pinned))
                return i;
    const std::string destination = input.flow ? destination_key(*input.flow) : "";
    const size_t chosen = rank(input, destination.empty() ? nullptr : book_.find(destination));
    if (input.flow) {
        best_ = input.members[rank(input, nullptr)]->name;
        if (!destination.empty()) book_.used(destination, input.members[chosen]->name);
    }
    return chosen;
}

std::vector<size_t> SmartChoice::order_after(const ChoiceInput& input,
                                             const std::vector<std::string>& tried) {
    const std::vector<double> scores = this->scores(input);
    std::vector<size_t> order(input.members.size());
    std::iota(order.begin(), order.end(), 0);
    std::erase_if(order,
                  [&](size_t i) { return std::ranges::count(tried, input.members[i]->name) > 0; });
    // Those that were tested, those that weren't, and those that rest.
    const auto rank_of = [&](size_t i) {
        const auto rest = book_.rests_for(input.members[i]->name);
        return std::tuple(rest.has_value(), scores[i], rest.value_or(Clock::duration::zero()), i);
    };
    std::ranges::sort(order, {}, rank_of);
    const auto current = std::ranges::find(
        order, best_, [&](size_t i) -> const std::string& { return input.members[i]->name; });
    if (current != order.end() && scores[*current] < kNone &&
        scores[*current] <= scores[order.front()] + tolerance_)
        std::rotate(order.begin(), current, current + 1);
    return order;
}

}  // namespace torvale
