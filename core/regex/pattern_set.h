#pragma once

#include <cstddef>
#include <memory>
#include <string_view>
#include <vector>

#include "regex/pattern.h"

namespace torvale {

// Finds the first of many patterns that matches a text. One search rules out dozens of them.
class PatternSet {
  public:
    struct Member {
        std::string_view text;  // that the pattern was compiled from
        Pattern pattern;
    };
    static constexpr size_t kNone = -1;

    PatternSet() = default;
    PatternSet(std::vector<Member> members, Letters letters);

    // The position of the first match from `start` on and before `end`, else kNone.
    size_t find(std::string_view text, size_t start = 0, size_t end = kNone) const;

  private:
    class Filter;

    std::vector<Pattern> patterns_;
    std::vector<std::shared_ptr<const Filter>> filters_;  // one for every 64 patterns
};

}  // namespace torvale
