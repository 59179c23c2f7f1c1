#pragma once

#include <cstddef>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_set>

#include "base/bytes.h"

namespace torvale {

// Remembers the random bytes that clients have begun with, as far back as fits, so that nobody can
// send what he has recorded once more. For the main loop.
class ReplayFilter {
  public:
    // False: it was there before.
    bool insert(Bytes random) {
        constexpr size_t kMost = 16 * 1024;
        const auto [place, is_new] = known_.emplace(as_text(random));
        if (!is_new) return false;
        in_order_.push_back(*place);
        if (in_order_.size() > kMost) {
            known_.erase(std::string(in_order_.front()));
            in_order_.pop_front();
        }
        return true;
    }

    bool contains(Bytes random) const { return known_.contains(std::string(as_text(random))); }

  private:
    std::unordered_set<std::string> known_;
    std::deque<std::string_view> in_order_;  // into the set, whose strings stay where they are
};

}  // namespace torvale
