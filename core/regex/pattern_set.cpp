#include "regex/pattern_set.h"

#include <re2/set.h>

#include <algorithm>
#include <bit>
#include <span>

#include "base/text.h"
#include "regex/dialect.h"

namespace torvale {

// Tells quickly which of up to 64 patterns are worth a try: mostly none. Patterns are bits.
class PatternSet::Filter {
  public:
    Filter(std::span<const Member> members, Letters letters)
        : set_(options(letters), RE2::UNANCHORED) {
        for (size_t i = 0; i < members.size(); i++) {
            all_ |= uint64_t{1} << i;
            if (set_.Add(translate_pattern(members[i].text), nullptr) < 0)
                unknown_ |= uint64_t{1} << i;
        }
        if (!set_.Compile()) unknown_ = all_;
    }

    uint64_t candidates(std::string_view text) const {
        // Beyond ASCII, \w and its like mean more to a pattern than to the set.
        if (unknown_ == all_ || !is_ascii(text)) return all_;
        RE2::Set::ErrorInfo error{RE2::Set::kNoError};
        const bool any = set_.Match({text.data(), text.size()}, nullptr, &error);
        return any || error.kind != RE2::Set::kNoError ? all_ : unknown_;
    }

  private:
    static RE2::Options options(Letters letters) {
        RE2::Options options;
        options.set_case_sensitive(letters == Letters::Exact);
        options.set_log_errors(false);
        options.set_max_mem(2 << 20);
        return options;
    }

    RE2::Set set_;
    uint64_t all_ = 0;
    uint64_t unknown_ = 0;  // those that the set can't look for
};

PatternSet::PatternSet(std::vector<Member> members, Letters letters) {
    for (size_t i = 0; i < members.size(); i += 64)
        filters_.push_back(std::make_shared<const Filter>(
            std::span(members).subspan(i, std::min<size_t>(64, members.size() - i)), letters));
    for (Member& member : members)
        patterns_.push_back(std::move(member.pattern));
}

size_t PatternSet::find(std::string_view text, size_t start, size_t end) const {
    for (size_t filter = start / 64; filter < filters_.size() && filter * 64 < end; filter++) {
        uint64_t candidates = filters_[filter]->candidates(text);
        if (filter == start / 64) candidates &= ~uint64_t{0} << (start % 64);
        for (; candidates != 0; candidates &= candidates - 1) {
            const size_t i = filter * 64 + std::countr_zero(candidates);
            if (i >= end) return kNone;
            if (patterns_[i].matches(text)) return i;
        }
    }
    return kNone;
}

}  // namespace torvale
