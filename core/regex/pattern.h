#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"

namespace torvale {

class RegexEngine;

enum class Letters : uint8_t { Exact, AnyCase };

// A regular expression as people write it in settings: Perl's syntax with look-around and back
// references, and differences of classes such as [a-z-[aeiou]]. \w, \d, \s and \b know all of
// Unicode. Patterns may come from strangers: what they can take of time and memory is bounded.
// Copies share one compiled form, and any number of threads may use it.
class Pattern {
  public:
    static Result<Pattern> compile(std::string_view pattern, Letters letters = Letters::Exact);

    // Whether it matches anywhere in the text. A search that takes too long finds nothing.
    bool matches(std::string_view text) const;

    enum class Which : uint8_t { First, All };
    enum class Words : uint8_t { Usual, WithLastGroup };

    // The text with matches replaced. In the replacement $1 and ${name} stand for groups, $& for
    // the match, $` and $' for what is before and after it, $_ for the whole text, $$ for a dollar
    // sign and, where that is among the words, $+ for the last group; all else stands for itself.
    // Fails when a search takes too long and, with `BudgetExceeded`, when the result gets longer
    // than `most`.
    Result<std::string> replace(std::string_view text, std::string_view replacement, size_t most,
                                Which which = Which::All, Words words = Words::Usual) const;

  private:
    const RegexEngine& engine_for(std::string_view text) const;

    std::shared_ptr<const RegexEngine> engine_;
    std::shared_ptr<const RegexEngine> beyond_ascii_;  // null: `engine_` does for every text
};

bool matches_any(std::span<const Pattern> patterns, std::string_view text);

// The same for the patterns of a profile, whose error says "error parsing regexp: " first.
Result<Pattern> compile_profile_pattern(std::string_view pattern, Letters letters = Letters::Exact);

}  // namespace torvale
