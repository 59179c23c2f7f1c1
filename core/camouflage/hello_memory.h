#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <set>
#include <span>

namespace torvale {

// Remembers the hellos that have opened a door, so that nobody gets in with a recorded one. All
// listeners share it, also those of the next profile. For the main loop.
class HelloMemory {
  public:
    bool is_new(std::span<const uint8_t, 32> random);  // false: it has come before

  private:
    using Random = std::array<uint8_t, 32>;
    static constexpr size_t kMost = 16384;

    std::set<Random> known_;
    std::deque<Random> order_;
};

}  // namespace torvale
