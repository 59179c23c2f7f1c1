/*
 * Remembers weakly who reads a cell; a change forgets them all before telling them, so whoever
 * reads again enters himself anew.
 */
#include "cells/cell.h"

#include <algorithm>
#include <vector>

namespace torvale {

void CellReaders::note() {
    if (!reading.reader) return;
    Known& known = known_[reading];
    // Also true when a new reader has a dead one's address; it then gets its own place.
    if (known.reader.expired()) known = {reading.reader->weak(), next_++};
    if (known_.size() < most_) return;
    std::erase_if(known_, [](auto& known) { return known.second.reader.expired(); });
    most_ = 2 * known_.size() + 32;
}

void CellReaders::tell() {
    const auto known = std::exchange(known_, {});
    std::vector<std::pair<Reading, Known>> all(known.begin(), known.end());
    std::ranges::sort(all, {}, [](const auto& one) { return one.second.nth; });
    for (const auto& [reading, one] : all)
        if (auto reader = one.reader.lock()) reader->cell_changed(reading.purpose);
}

}  // namespace torvale
