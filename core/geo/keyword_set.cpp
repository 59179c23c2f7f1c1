/*
 * Looks for keywords in a name, one by one or, when there are more than sixteen, through a hash
 * index. The constructor decides by filling the index or leaving it empty, and find_in() goes by
 * that. Both ways rely on keywords sorted by number, so that the lowest position also has the
 * lowest number.
 */
#include "geo/keyword_set.h"

#include <algorithm>

namespace torvale {
namespace {

constexpr size_t kFew = 16;  // so many are quicker to try one by one

}  // namespace

KeywordSet::KeywordSet(std::vector<Keyword> keywords) : keywords_(std::move(keywords)) {
    if (keywords_.size() <= kFew) return;
    std::vector<HashIndex::Entry> entries;
    for (size_t i = 0; i < keywords_.size(); i++) {
        const std::string& text = keywords_[i].text;
        entries.push_back({BackwardHash::of(text), static_cast<uint32_t>(i)});
        // The size ends the inner loop of find_in(): with keywords of 3 and 5 bytes there are 6
        // entries, and only pieces of 3 and 5 bytes are looked up.
        if (has_length_.size() <= text.size()) has_length_.resize(text.size() + 1);
        has_length_[text.size()] = true;
    }
    index_ = HashIndex(std::move(entries));
}

uint32_t KeywordSet::find_in(std::string_view name, uint32_t lowest) const {
    auto first = std::ranges::lower_bound(keywords_, lowest, {}, &Keyword::number);
    if (index_.is_empty()) {
        auto found = std::find_if(first, keywords_.end(), [&](const Keyword& keyword) {
            return name.contains(keyword.text);
        });
        return found == keywords_.end() ? kNone : found->number;
    }
    auto from = static_cast<uint32_t>(first - keywords_.begin());
    uint32_t best = kNone;
    // Pieces that end at one place grow to the left, so each costs one more byte to hash: "c",
    // "bc", "abc".
    for (size_t end = name.size(); end > 0; end--) {
        BackwardHash hash;
        for (size_t size = 1; size <= end && size < has_length_.size(); size++) {
            hash.add(name[end - size]);
            if (!has_length_[size]) continue;
            best = std::min(best, index_.find(hash.value(), from, [&](uint32_t i) {
                return keywords_[i].text == name.substr(end - size, size);
            }));
        }
    }
    return best == kNone ? kNone : keywords_[best].number;
}

}  // namespace torvale
