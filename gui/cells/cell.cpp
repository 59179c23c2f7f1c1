#include "cells/cell.h"

namespace torvale {

void CellReaders::note() {
    if (!reading.reader) return;
    known_[reading] = reading.reader->weak();
    if (known_.size() < most_) return;
    std::erase_if(known_, [](auto& reader) { return reader.second.expired(); });
    most_ = 2 * known_.size() + 32;
}

void CellReaders::tell() {
    for (auto& [known, alive] : std::exchange(known_, {}))
        if (auto reader = alive.lock()) reader->cell_changed(known.purpose);
}

}  // namespace torvale
