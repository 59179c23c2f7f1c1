/*
 * Builds the table that find() probes: entries sorted by hash and number, and one slot for each
 * distinct hash, which points to the first of its entries.
 */
#include "geo/hash_index.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <utility>

namespace torvale {

HashIndex::HashIndex(std::vector<Entry> entries) : entries_(std::move(entries)) {
    if (entries_.empty()) return;
    std::ranges::sort(entries_, {}, [](const Entry& e) { return std::pair(e.hash, e.number); });
    // Three entries get 8 slots. A power of two lets a mask replace the modulo, and the free half
    // makes each probe end.
    slots_.resize(std::bit_ceil(2 * entries_.size()), kNone);
    for (size_t i = 0; i < entries_.size(); i++) {
        if (i > 0 && entries_[i].hash == entries_[i - 1].hash) continue;
        size_t slot = entries_[i].hash & (slots_.size() - 1);
        while (slots_[slot] != kNone)
            slot = (slot + 1) & (slots_.size() - 1);
        slots_[slot] = static_cast<uint32_t>(i);
    }
}

size_t HashIndex::first_from(size_t start, uint32_t lowest) const {
    if (entries_[start].number >= lowest) return start;
    auto from = entries_.begin() + static_cast<std::ptrdiff_t>(start);
    auto found = std::lower_bound(
        from, entries_.end(), Entry{from->hash, lowest}, [](const Entry& a, const Entry& b) {
            return std::pair(a.hash, a.number) < std::pair(b.hash, b.number);
        });
    // May be the end or an entry of the next hash; find() checks for both.
    return static_cast<size_t>(found - entries_.begin());
}

}  // namespace torvale
