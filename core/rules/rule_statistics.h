#pragma once

#include <chrono>
#include <cstdint>
#include <set>
#include <span>
#include <vector>

#include "rules/matching.h"

namespace torvale {

// How often each rule of a profile matched or was passed by, and which rules are switched off.
class RuleStatistics {
  public:
    explicit RuleStatistics(uint32_t rule_count) : hits_(rule_count), misses_(2 * rule_count) {}

    void count_hit(uint32_t rule);

    // The rules from `first` on, up to `end`, didn't match; those that are switched off don't
    // count.
    void count_misses(uint32_t first, uint32_t end);

    const std::set<uint32_t>& off() const { return off_; }
    bool disable(uint32_t rule, bool disabled);

    void show(std::span<RuleView> views) const;  // adds what is known of all rules

  private:
    struct Count {
        uint64_t times = 0;
        std::chrono::system_clock::time_point last;
    };

    std::vector<Count> hits_;

    // A tree over the rules, so that many are counted in few steps: the one at `i` counts for those
    // at 2i and 2i+1 too, and rules are its second half.
    std::vector<Count> misses_;

    std::set<uint32_t> off_;
};

}  // namespace torvale
