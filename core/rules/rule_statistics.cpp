#include "rules/rule_statistics.h"

#include <algorithm>

#include "base/clock.h"

namespace torvale {

void RuleStatistics::count_hit(uint32_t rule) {
    hits_[rule].times++;
    hits_[rule].last = Clock::wall();
}

void RuleStatistics::count_misses(uint32_t first, uint32_t end) {
    for (auto off = off_.lower_bound(first); off != off_.end() && *off < end; ++off) {
        count_misses(first, *off);
        first = *off + 1;
    }
    if (first >= end) return;
    const auto now = Clock::wall();
    const auto count = [&](size_t node) {
        misses_[node].times++;
        misses_[node].last = now;
    };
    size_t left = first + hits_.size(), right = end + hits_.size();
    for (; left < right; left /= 2, right /= 2) {
        if (left % 2 == 1) count(left++);
        if (right % 2 == 1) count(--right);
    }
}

bool RuleStatistics::disable(uint32_t rule, bool disabled) {
    return disabled ? off_.insert(rule).second : off_.erase(rule) > 0;
}

void RuleStatistics::show(std::span<RuleView> views) const {
    for (uint32_t rule = 0; rule < views.size(); rule++) {
        Count misses;
        for (size_t node = rule + hits_.size(); node > 0; node /= 2) {
            misses.times += misses_[node].times;
            misses.last = std::max(misses.last, misses_[node].last);
        }
        RuleView& view = views[rule];
        view.disabled = off_.contains(rule);
        view.hits = hits_[rule].times;
        view.misses = misses.times;
        if (view.hits > 0) view.last_hit = hits_[rule].last;
        if (view.misses > 0) view.last_miss = misses.last;
    }
}

}  // namespace torvale
