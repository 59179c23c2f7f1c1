/*
 * Seals and opens messages with an 8-round ChaCha stream and a Poly1305 tag, computing four blocks
 * at a time in vector lanes. For each message ChaCha8 builds a state from key and nonce, takes the
 * tag key from block 0 and masks the text from block 1 on. Sealing masks first and then tags the
 * masked text; opening compares the tag first and leaves the text as it came if that fails.
 */
#include <openssl/poly1305.h>

#include <algorithm>
#include <cstring>

#include "crypto/aead_cipher.h"
#include "crypto/secret.h"

// ChaCha with 8 rounds in place of 20, and otherwise as RFC 8439 has it.
namespace torvale {
namespace {

constexpr int kRounds = 8;
constexpr size_t kBlock = 64;
constexpr size_t kLanes = 4;

using Lanes = uint32_t __attribute__((vector_size(4 * kLanes)));  // one word of as many blocks
using State = std::array<uint32_t, 16>;

void turn(Lanes& word, uint32_t bits) {
    // `bits` has to lie between 1 and 31, since a shift by 32 is undefined.
    word = word << bits | word >> (32 - bits);
}

void mix(Lanes& a, Lanes& b, Lanes& c, Lanes& d) {
    a += b, d ^= a, turn(d, 16);
    c += d, b ^= c, turn(b, 12);
    a += b, d ^= a, turn(d, 8);
    c += d, b ^= c, turn(b, 7);
}

void mix(std::array<Lanes, 16>& v) {
    // Each pass is two rounds, one down the columns and one along the diagonals, so kRounds has to
    // be even: 8 gives four passes.
    for (int round = 0; round < kRounds; round += 2) {
        for (int i = 0; i < 4; ++i)
            mix(v[i], v[4 + i], v[8 + i], v[12 + i]);
        for (int i = 0; i < 4; ++i)
            mix(v[i], v[4 + (i + 1) % 4], v[8 + (i + 2) % 4], v[12 + (i + 3) % 4]);
    }
}

// `last` are the counter and the nonce.
State make_state(Bytes key, Bytes last) {
    State state{0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};
    // The copies take 32 and 16 bytes whatever the spans say, so callers must pass at least that
    // much.
    std::memcpy(&state[4], key.data(), 32);
    std::memcpy(&state[12], last.data(), 16);
    return state;
}

// Adds the cipher's bytes from the state's counter on.
void scramble(State state, std::span<uint8_t> text) {
    while (!text.empty()) {
        std::array<Lanes, 16> start, mixed;
        for (size_t i = 0; i < state.size(); ++i)
            start[i] = Lanes{} + state[i];
        // Lane n computes the block n places after the state's counter.
        start[12] += Lanes{0, 1, 2, 3};
        // `start` is kept, because the sum below adds it to the mixed words.
        mixed = start;
        mix(mixed);
        std::array<uint32_t, 16 * kLanes> words;
        for (size_t i = 0; i < state.size(); ++i) {
            const Lanes sum = mixed[i] + start[i];
            // Turns lanes back into whole blocks, one after another: word 3 of lane 2 lands at 16
            // * 2 + 3 = 35.
            for (size_t lane = 0; lane < kLanes; ++lane)
                words[16 * lane + i] = sum[lane];
        }
        std::array<uint8_t, kLanes * kBlock> bytes;
        std::memcpy(bytes.data(), words.data(), bytes.size());
        // A last piece under 256 bytes uses the front of the key stream and drops the rest, so a
        // later call can't go on in mid-block.
        const auto piece = text.first(std::min(text.size(), bytes.size()));
        for (size_t i = 0; i < piece.size(); ++i)
            piece[i] ^= bytes[i];
        text = text.subspan(piece.size());
        state[12] += kLanes;
    }
}

// The key that the first 16 bytes of a long nonce choose.
Secret<32> derive_key(Bytes key, Bytes nonce) {
    const State state = make_state(key, nonce);
    std::array<Lanes, 16> mixed;
    for (size_t i = 0; i < state.size(); ++i)
        mixed[i] = Lanes{} + state[i];
    // The starting state is not added afterwards, unlike in scramble. All four lanes hold the same
    // block, so lane 0 is enough.
    mix(mixed);
    Secret<32> derived;
    for (size_t i = 0; i < 4; ++i) {
        const uint32_t first = mixed[i][0], second = mixed[12 + i][0];
        std::memcpy(&derived[4 * i], &first, 4);
        std::memcpy(&derived[16 + 4 * i], &second, 4);
    }
    return derived;
}

class ChaCha8 final : public AeadCipher {
  public:
    // key_ has room for 32 bytes and the copy checks no bounds, so `key` must not be longer.
    explicit ChaCha8(Bytes key) { std::ranges::copy(key, key_.begin()); }

    void seal(Bytes nonce, Bytes associated, std::span<uint8_t> text,
              std::span<uint8_t, Aead::kTagSize> tag) const override {
        State state = begin(nonce);
        // Has to come before the text is scrambled, since it moves the counter on to block 1.
        const Secret<32> tag_key = take_tag_key(state);
        scramble(state, text);
        std::ranges::copy(tag_of(tag_key, associated, text), tag.begin());
    }

    bool open(Bytes nonce, Bytes associated, std::span<uint8_t> text,
              std::span<const uint8_t, Aead::kTagSize> tag) const override {
        State state = begin(nonce);
        const Secret<32> tag_key = take_tag_key(state);
        if (!is_equal_secret(tag, tag_of(tag_key, associated, text))) return false;
        scramble(state, text);
        return true;
    }

  private:
    State begin(Bytes nonce) const {
        std::array<uint8_t, 16> last{};  // the counter begins with 0
        // Twelve bytes follow a 4-byte counter of 0. Any other nonce is taken as 24 bytes: 16
        // choose the key, and the last 8 go behind eight zero bytes.
        if (nonce.size() == 12) {
            std::ranges::copy(nonce, last.begin() + 4);
            return make_state(key_, last);
        }
        std::ranges::copy(nonce.subspan(16), last.begin() + 8);
        return make_state(derive_key(key_, nonce.first(16)), last);
    }

    // The whole first block goes for it.
    static Secret<32> take_tag_key(State& state) {
        Secret<32> key{};
        // XOR into zeros leaves the bare key stream. scramble works on a copy of the state, so the
        // counter is moved by hand; the block's other 32 bytes go unused.
        scramble(state, key);
        ++state[12];
        return key;
    }

    static Tag tag_of(const Secret<32>& key, Bytes associated, Bytes text) {
        constexpr uint8_t kZeros[16]{};
        poly1305_state sum;
        CRYPTO_poly1305_init(&sum, key.data());
        for (const Bytes part : {associated, text}) {
            CRYPTO_poly1305_update(&sum, part.data(), part.size());
            // Fills each part up to a multiple of 16: 20 bytes get 12 zeros, and 32 get none
            // thanks to the outer remainder.
            CRYPTO_poly1305_update(&sum, kZeros, (16 - part.size() % 16) % 16);
        }
        // With both lengths under the tag, bytes can't move between the associated data, the
        // padding and the text unnoticed.
        const uint64_t sizes[] = {associated.size(), text.size()};
        CRYPTO_poly1305_update(&sum, reinterpret_cast<const uint8_t*>(sizes), sizeof sizes);
        Tag tag;
        CRYPTO_poly1305_finish(&sum, tag.data());
        return tag;
    }

    Secret<32> key_;
};

}  // namespace

std::unique_ptr<const AeadCipher> make_chacha8(Bytes key) {
    return std::make_unique<ChaCha8>(key);
}

}  // namespace torvale
