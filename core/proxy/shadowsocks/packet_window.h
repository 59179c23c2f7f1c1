#pragma once

#include <array>
#include <cstdint>

namespace torvale::shadowsocks {

// Which of a session's numbered datagrams have come, so that none counts twice. What is far behind
// the newest one counts as known.
class PacketWindow {
  public:
    bool is_new(uint64_t number) const {
        if (is_empty_ || number > newest_) return true;
        return newest_ - number <= kReach && !(word_of(number) >> number % 64 & 1);
    }

    void add(uint64_t number) {
        if (is_empty_ || number > newest_) {
            const uint64_t steps = number / 64 - newest_ / 64;
            for (uint64_t i = 1; i <= steps && i <= words_.size(); ++i)
                word_of(newest_ + 64 * i) = 0;
            newest_ = number;
            is_empty_ = false;
        }
        word_of(number) |= uint64_t{1} << number % 64;
    }

  private:
    static constexpr uint64_t kReach =
        8128;  // less than the words have, as they move on as a whole

    uint64_t& word_of(uint64_t number) { return words_[number / 64 % words_.size()]; }
    const uint64_t& word_of(uint64_t number) const { return words_[number / 64 % words_.size()]; }

    std::array<uint64_t, 128> words_{};
    uint64_t newest_ = 0;
    bool is_empty_ = true;
};

}  // namespace torvale::shadowsocks
