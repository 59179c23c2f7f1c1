/*
 * Takes in bytes and gives out as many as wanted, as a Keccak sponge. add XORs input into the
 * state and permutes whenever rate_ bytes are full; the first give pads the input, and from then
 * on bytes are read out with a permutation after each rate_ of them. at_ is the byte position in
 * both phases, so all input has to be added before the first give.
 */
#include "crypto/keccak.h"

#include <bit>

#include "crypto/secret.h"

namespace torvale {
namespace {

constexpr int kRounds = 24;

constexpr std::array<uint64_t, kRounds> kConstants = [] {
    std::array<uint64_t, kRounds> constants{};
    uint8_t lfsr = 1;
    for (uint64_t& constant : constants) {
        // Visits bits 0, 1, 3, 7, 15, 31 and 63, the only ones a round constant can have set.
        for (int bit = 1; bit <= 64; bit *= 2) {
            if (lfsr & 1) constant |= uint64_t{1} << (bit - 1);
            lfsr = uint8_t(lfsr << 1 ^ (lfsr >> 7) * 0x71);
        }
    }
    return constants;
}();

// Where each lane goes, in the order in which they push one another away, and how far it turns.
constexpr int kPlaces[] = {10, 7,  11, 17, 18, 3, 5,  16, 8,  21, 24, 4,
                           15, 23, 19, 13, 12, 2, 20, 14, 22, 9,  6,  1};
constexpr int kTurns[] = {1,  3,  6,  10, 15, 21, 28, 36, 45, 55, 2,  14,
                          27, 41, 56, 8,  25, 43, 62, 18, 39, 61, 20, 44};

}  // namespace

Keccak::~Keccak() {
    wipe({reinterpret_cast<uint8_t*>(state_.data()), sizeof state_});
}

void Keccak::permute() {
    auto& a = state_;
    for (const uint64_t constant : kConstants) {
        uint64_t columns[5];
        for (int x = 0; x < 5; ++x)
            columns[x] = a[x] ^ a[x + 5] ^ a[x + 10] ^ a[x + 15] ^ a[x + 20];
        for (int x = 0; x < 5; ++x) {
            const uint64_t change = columns[(x + 4) % 5] ^ std::rotl(columns[(x + 1) % 5], 1);
            for (int y = 0; y < 25; y += 5)
                a[x + y] ^= change;
        }
        // Carries one lane at a time along a single cycle through 24 places; lane 0 stays where it
        // is.
        uint64_t lane = a[1];
        for (int i = 0; i < 24; ++i)
            lane = std::exchange(a[kPlaces[i]], std::rotl(lane, kTurns[i]));
        for (int y = 0; y < 25; y += 5) {
            // Copied first, since each new lane needs the old values of its next two neighbours.
            const uint64_t row[] = {a[y], a[y + 1], a[y + 2], a[y + 3], a[y + 4]};
            for (int x = 0; x < 5; ++x)
                a[x + y] = row[x] ^ (~row[(x + 1) % 5] & row[(x + 2) % 5]);
        }
        a[0] ^= constant;
    }
}

void Keccak::mix(uint8_t byte) {
    // Bytes fill a lane from its low end: byte 10 goes to lane 1, bits 16 to 23.
    state_[at_ / 8] ^= uint64_t{byte} << (8 * (at_ % 8));
}

Keccak& Keccak::add(Bytes data) {
    for (const uint8_t byte : data) {
        mix(byte);
        if (++at_ < rate_) continue;
        permute();
        at_ = 0;
    }
    return *this;
}

void Keccak::give(std::span<uint8_t> out) {
    if (!gives_) {
        // The suffix goes right behind the input and the closing bit into the block's last byte.
        // Both may meet in one byte, where XOR joins them.
        mix(suffix_);
        at_ = rate_ - 1;
        mix(0x80);
        // Marks the block as used up, so the loop permutes before the first byte comes out.
        at_ = rate_;
        gives_ = true;
    }
    for (uint8_t& byte : out) {
        if (at_ == rate_) {
            permute();
            at_ = 0;
        }
        byte = uint8_t(state_[at_ / 8] >> (8 * (at_ % 8)));
        ++at_;
    }
}

}  // namespace torvale
