#pragma once

#include <chrono>
#include <span>
#include <string_view>

#include "regex/pattern.h"
#include "regex/time_limit.h"

namespace torvale {

// Tries the same patterns on many names, such as those of all nodes. Strangers write both, so that
// even searches which are short enough could take a minute together: after a second of work nothing
// matches any more.
class NameFilter {
  public:
    explicit NameFilter(std::span<const Pattern> patterns) : patterns_(patterns) {}

    bool matches(std::string_view name) {
        return !limit_.is_over() && matches_any(patterns_, name);
    }

  private:
    std::span<const Pattern> patterns_;
    TimeLimit limit_{std::chrono::seconds(1)};
};

}  // namespace torvale
