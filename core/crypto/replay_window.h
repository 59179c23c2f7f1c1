#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace torvale {

// Knows which of the newest `kWidth` numbered packets have come, so that each is taken once and
// none that is older. Ask for packets that have proved to be genuine only: the newest one decides.
template <size_t kWidth>
class ReplayWindow {
    static_assert(kWidth % 64 == 0);

  public:
    [[nodiscard]] bool take(uint64_t number) {
        if (number >= next_) {
            const uint64_t first_new = next_ / 64 + (next_ % 64 != 0);
            const uint64_t last_new = number / 64;
            for (uint64_t word = first_new; word <= last_new && word < first_new + kWords; ++word)
                words_[word % kWords] = 0;
            next_ = number + 1;
        } else if (next_ - number > kWidth) {
            return false;
        }
        uint64_t& word = words_[number / 64 % kWords];
        const uint64_t bit = uint64_t{1} << number % 64;
        const bool is_new = !(word & bit);
        word |= bit;
        return is_new;
    }

  private:
    static constexpr size_t kWords = kWidth / 64 + 1;  // the newest word is seldom full

    std::array<uint64_t, kWords> words_{};
    uint64_t next_ = 0;  // after the newest
};

}  // namespace torvale
