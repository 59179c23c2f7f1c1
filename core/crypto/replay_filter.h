#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "base/bytes.h"

namespace torvale {

// Remembers the random bytes that clients have begun with, as far back as fits, so that nobody can
// send what he has recorded once more. Of each it keeps a hash. For the main loop.
class ReplayFilter {
  public:
    static constexpr size_t kLeast = 256 * 1024;  // of the last ones

    // False: it was there before.
    bool insert(Bytes random) {
        if (contains(random)) return false;
        if (newest_.size() == kLeast) older_ = std::exchange(newest_, {});
        newest_.insert(hash_of(random));
        return true;
    }

    bool contains(Bytes random) const {
        const uint64_t hash = hash_of(random);
        return newest_.contains(hash) || older_.contains(hash);
    }

  private:
    static uint64_t hash_of(Bytes random) { return std::hash<std::string_view>()(as_text(random)); }

    std::unordered_set<uint64_t> newest_;
    std::unordered_set<uint64_t> older_;
};

}  // namespace torvale
