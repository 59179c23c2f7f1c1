#include "regex/pattern_index.h"

#include <re2/filtered_re2.h>

#include <algorithm>
#include <array>
#include <numeric>
#include <string>

#include "base/text.h"
#include "regex/dialect.h"
#include "regex/engine.h"

namespace torvale {
namespace {

constexpr int kShortestPart = 3;  // bytes; shorter ones are in most texts

// How long the escape, class or character is that the pattern begins with.
size_t length_of_item(std::string_view pattern) {
    if (pattern[0] == '[') return length_of_class(pattern).value_or(pattern.size());
    return std::min(pattern.size(), size_t{pattern[0] == '\\' ? 2u : 1u});
}

size_t length_of_group(std::string_view pattern) {
    size_t at = 0, depth = 0;
    do {
        depth += pattern[at] == '(';
        depth -= pattern[at] == ')';
        at += length_of_item(pattern.substr(at));
    } while (depth > 0 && at < pattern.size());
    return at;
}

// The pattern without what RE2 doesn't know. It matches wherever the pattern does, and elsewhere.
std::string loosen(std::string_view pattern) {
    std::string loose;
    while (!pattern.empty()) {
        size_t length = length_of_item(pattern);
        if (pattern.starts_with("(?=") || pattern.starts_with("(?!") ||
            pattern.starts_with("(?<=") || pattern.starts_with("(?<!")) {
            length = length_of_group(pattern);
            loose += "(?:)";
        } else if (pattern.starts_with("(?>")) {
            length = 3;
            loose += "(?:";
        } else if (length == 2 && pattern[1] >= '1' && pattern[1] <= '9') {
            length = std::min(pattern.find_first_not_of("0123456789", 1), pattern.size());
            loose += "(?s:.*)";
        } else if (pattern.starts_with("\\k<")) {
            length = std::min(pattern.find('>'), pattern.size() - 1) + 1;
            loose += "(?s:.*)";
        } else {
            loose += pattern.substr(0, length);
        }
        pattern.remove_prefix(length);
    }
    return loose;
}

}  // namespace

class PatternIndex::Parts {
  public:
    Parts(std::span<const std::string_view> patterns, std::string_view common)
        : filter_(kShortestPart) {
        all_.resize(patterns.size());
        std::iota(all_.begin(), all_.end(), 0);
        for (size_t i = 0; i < patterns.size(); ++i)
            if (add(patterns[i])) {
                known_.push_back(i);
            } else {
                unknown_.push_back(i);
            }
        always_ = unknown_;
        if (known_.empty()) return;

        std::vector<std::string> parts;
        filter_.Compile(&parts);
        parts_.reserve(parts.size());
        for (size_t i = 0; i < parts.size(); ++i)
            parts_.push_back({std::move(parts[i]), int(i)});
        std::ranges::sort(parts_, {}, &Part::text);
        for (size_t i = 0; i < parts_.size(); ++i)
            ends_[uint8_t(parts_[i].text[0])] = i + 1;
        for (size_t c = 1; c < ends_.size(); ++c)
            ends_[c] = std::max(ends_[c], ends_[c - 1]);
        common_ = find_parts(common);
        always_ = candidates_for(common_);
    }

    std::vector<size_t> find_candidates(std::string_view text) const {
        if (!is_ascii(text)) return all_;  // \w and its like mean more there than RE2 knows
        std::vector<int> found = find_parts(text);
        if (found.empty()) return always_;
        std::ranges::copy(common_, std::back_inserter(found));
        return candidates_for(found);
    }

  private:
    struct Part {
        std::string text;  // in lower case
        int number;
    };

    bool add(std::string_view pattern) {
        const std::string translated = translate_pattern(pattern);
        return add_known(translated) ||
               (!translated.contains("\\Q") && add_known(loosen(translated)));
    }

    // False: it has something that RE2 doesn't know, or too much.
    bool add_known(const std::string& pattern) {
        RE2::Options options;
        options.set_log_errors(false);
        options.set_never_capture(true);
        int number = 0;
        return !grows_large(pattern) && filter_.Add(pattern, options, &number) == RE2::NoError;
    }

    // Those that aren't common, each once.
    std::vector<int> find_parts(std::string_view text) const {
        std::vector<int> found;
        for (size_t at = 0; at < text.size(); ++at)
            find_parts(text.substr(at), found);
        std::ranges::sort(found);
        found.erase(std::ranges::unique(found).begin(), found.end());
        return found;
    }

    // Adds the parts that the text begins with.
    void find_parts(std::string_view text, std::vector<int>& found) const {
        const auto letter = uint8_t(to_lower(text[0]));
        std::span<const Part> left(parts_.begin() + (letter ? ends_[letter - 1] : 0),
                                   parts_.begin() + ends_[letter]);
        for (size_t length = 1; !left.empty(); ++length) {  // that all of them share with the text
            if (left[0].text.size() == length) {
                if (!std::ranges::binary_search(common_, left[0].number))
                    found.push_back(left[0].number);
                left = left.subspan(1);
            }
            if (length == text.size()) return;
            const auto next = [&](const Part& part) { return uint8_t(part.text[length]); };
            const auto same =
                std::ranges::equal_range(left, uint8_t(to_lower(text[length])), {}, next);
            left = {same.begin(), same.end()};
        }
    }

    std::vector<size_t> candidates_for(const std::vector<int>& parts) const {
        std::vector<int> numbers;
        filter_.AllPotentials(parts, &numbers);
        std::vector<size_t> candidates;
        for (const int number : numbers)
            candidates.push_back(known_[number]);
        std::ranges::copy(unknown_, std::back_inserter(candidates));
        std::ranges::sort(candidates);
        return candidates;
    }

    re2::FilteredRE2 filter_;
    std::vector<size_t> known_;  // to the filter, by their numbers there
    std::vector<size_t> unknown_;
    std::vector<size_t> all_;
    std::vector<int> common_;         // parts, sorted
    std::vector<size_t> always_;      // candidates for every text
    std::vector<Part> parts_;         // sorted
    std::array<size_t, 256> ends_{};  // of the parts that begin with this byte or a lower one
};

PatternIndex::PatternIndex(std::span<const std::string_view> patterns, std::string_view common) {
    if (!patterns.empty()) parts_ = std::make_shared<const Parts>(patterns, common);
}

std::vector<size_t> PatternIndex::find_candidates(std::string_view text) const {
    return parts_ ? parts_->find_candidates(text) : std::vector<size_t>();
}

}  // namespace torvale
