#include "rules/rule_statistics.h"

#include <algorithm>

#include "base/clock.h"

namespace torvale {

void RuleStatistics::count_hit(uint32_t rule) {
    rules_[rule].hits++;
    rules_[rule].last_hit = Clock::wall();
}

void RuleStatistics::count_misses(const RuleProgram::Entry& entry, uint32_t first, uint32_t end) {
    // Rules that are switched off don't take part.
    for (auto off = disabled_.lower_bound(first); off != disabled_.end() && off->first < end;
         off++) {
        if (off->first > first) count_misses(entry, first, off->first);
        first = off->first + 1;
    }
    if (first >= end) return;
    rules_[first].misses++;
    if (end < entry.end) rules_[end].misses--;
    rules_[end - 1].last_miss = Clock::wall();
}

bool RuleStatistics::disable(const RuleProgram::Entry& entry, uint32_t rule, bool disabled) {
    if (disabled) return disabled_.emplace(rule, last_miss(entry, rule)).second;
    return disabled_.erase(rule) > 0;
}

RuleStatistics::Time RuleStatistics::last_miss(const RuleProgram::Entry& entry,
                                               uint32_t rule) const {
    Time latest;
    for (uint32_t i = rule; i < entry.end; i++)
        latest = std::max(latest, rules_[i].last_miss);
    return latest;
}

void RuleStatistics::show(const RuleProgram::Entry& entry, std::span<RuleView> views) const {
    int64_t misses = 0;
    for (uint32_t rule = entry.first; rule < entry.end; rule++) {
        misses += rules_[rule].misses;
        views[rule].misses = static_cast<uint64_t>(misses);
        views[rule].hits = rules_[rule].hits;
        if (rules_[rule].hits > 0) views[rule].last_hit = rules_[rule].last_hit;
    }
    Time last_miss;
    for (uint32_t rule = entry.end; rule-- > entry.first;) {
        last_miss = std::max(last_miss, rules_[rule].last_miss);
        auto off = disabled_.find(rule);
        views[rule].disabled = off != disabled_.end();
        if (views[rule].misses > 0)
            views[rule].last_miss = views[rule].disabled ? off->second : last_miss;
    }
}

}  // namespace torvale
