#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace torvale {

// Knows which of the newest `kWidth` numbered packets have come, so that each is taken once and
// none that is older. Ask for packets that have proved to be genuine only: the newest one decides.
template <size_t kWidth>
class ReplayWindow {
  public:
    [[nodiscard]] bool take(uint64_t number) {
        if (number > newest_) {
            const uint64_t steps = number / 64 - newest_ / 64;
            for (uint64_t i = 1; i <= steps && i <= kWords; ++i)
                words_[(newest_ / 64 + i) % kWords] = 0;
            newest_ = number;
        } else if (newest_ - number >= kWidth) {
            return false;
        }
        uint64_t& word = words_[number / 64 % kWords];
        const uint64_t bit = uint64_t{1} << number % 64;
        const bool is_new = !(word & bit);
        word |= bit;
        return is_new;
    }

  private:
    static constexpr size_t kWords = (kWidth + 62) / 64 + 1;  // the newest word is seldom full

    std::array<uint64_t, kWords> words_{};
    uint64_t newest_ = 0;
};

}  // namespace torvale
