#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale::mieru {

// A form of ciphertext with far fewer ones than random bytes have: in each word of 64 bits only
// some carry data. Peers may fill the others with ones, all of them in all words.
struct LowEntropy {
    uint8_t mode = 0;  // 1 to 4: the higher, the more bytes are in a word
    uint8_t rotation = 0;
    uint32_t mask = 0;  // where the data is, in both halves of the first word
    uint16_t size = 0;  // of the ciphertext

    static constexpr size_t kMostWords = 8191;
    static constexpr size_t bytes_in_word(uint8_t mode) { return mode + 3; }
    static constexpr size_t length_of(size_t size, uint8_t mode) {
        return (size + bytes_in_word(mode) - 1) / bytes_in_word(mode) * sizeof(uint64_t);
    }

    size_t length() const { return length_of(size, mode); }

    // For what a peer says about a payload of that length.
    Result<> check(size_t length) const;

    // Between the ciphertext and its form of `length()` bytes.
    void spread(Bytes text, std::span<uint8_t> out) const;
    Result<> gather(Bytes form, std::span<uint8_t> out) const;

  private:
    uint64_t mask_of(size_t word) const;
};

}  // namespace torvale::mieru
