#include "proxy/mieru/low_entropy.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>

#include "base/big_endian.h"
#include "proxy/mieru/broken.h"

namespace torvale::mieru {
namespace {

// The lowest bits of a number, moved to where the mask has ones, and back.
struct Bits {
    uint64_t (*spread)(uint64_t number, uint64_t mask);
    uint64_t (*gather)(uint64_t word, uint64_t mask);
};

template <bool kSpreads>
uint64_t move_bits(uint64_t from, uint64_t mask) {
    uint64_t to = 0;
    for (uint64_t low = 1; mask != 0; mask &= mask - 1, low <<= 1) {
        const uint64_t place = mask & -mask;
        if (from & (kSpreads ? low : place)) to |= kSpreads ? place : low;
    }
    return to;
}

__attribute__((target("bmi2"))) uint64_t spread_fast(uint64_t number, uint64_t mask) {
    return _pdep_u64(number, mask);
}
__attribute__((target("bmi2"))) uint64_t gather_fast(uint64_t word, uint64_t mask) {
    return _pext_u64(word, mask);
}

const Bits bits = __builtin_cpu_supports("bmi2") ? Bits{spread_fast, gather_fast}
                                                 : Bits{move_bits<true>, move_bits<false>};

}  // namespace

uint64_t LowEntropy::mask_of(size_t word) const {
    const uint64_t first = uint64_t{mask} << 32 | mask;
    return rotation >= 16 ? std::rotl(first, int((rotation >> 4) * word % 64))
                          : std::rotr(first, int(rotation * word % 64));
}

Result<> LowEntropy::check(size_t length) const {
    if (mode < 1 || mode > 4) return broken("invalid low entropy mode");
    if (size_t(std::popcount(mask)) != 4 * bytes_in_word(mode))
        return broken("low entropy mask population");
    if (rotation % 16 != 0 && rotation >= 16) return broken("invalid low entropy mask rotation");
    if (size == 0) return broken("empty low entropy payload");
    if (length_of(size, mode) > kMostWords * sizeof(uint64_t))
        return broken("low entropy payload too long");
    if (length != length_of(size, mode)) return broken("low entropy payload length");
    return {};
}

void LowEntropy::spread(Bytes text, std::span<uint8_t> out) const {
    const size_t step = bytes_in_word(mode);
    for (size_t word = 0; !text.empty(); ++word) {
        const Bytes piece = text.first(std::min(step, text.size()));
        write_big_endian(bits.spread(big_endian<uint64_t>(piece), mask_of(word)),
                         out.subspan(sizeof(uint64_t) * word, sizeof(uint64_t)));
        text = text.subspan(piece.size());
    }
}

Result<> LowEntropy::gather(Bytes form, std::span<uint8_t> out) const {
    const size_t step = bytes_in_word(mode);
    uint64_t filling = 0;  // of the first word's padding
    for (size_t word = 0; !out.empty(); ++word) {
        const size_t size = std::min(step, out.size());
        const auto whole =
            big_endian<uint64_t>(form.subspan(sizeof(uint64_t) * word, sizeof(uint64_t)));
        const uint64_t mask = mask_of(word);
        const uint64_t padding = ~bits.spread((uint64_t{1} << 8 * size) - 1, mask);
        if (word == 0) {
            filling = whole & padding ? UINT64_MAX : 0;
            if ((whole & padding) != (filling & padding))
                return broken("low entropy padding is mixed");
        } else if ((whole & padding) != (filling & padding)) {
            return broken("low entropy padding is not uniform");
        }
        write_big_endian(bits.gather(whole, mask), out.first(size));
        out = out.subspan(size);
    }
    return {};
}

}  // namespace torvale::mieru
