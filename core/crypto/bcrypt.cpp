#include "crypto/bcrypt.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <utility>
#include <vector>

#include "base/big_endian.h"
#include "crypto/hash.h"

namespace torvale {
namespace {

// A number with many digits, the highest ones first. The point stands behind the first word.
class FixedPoint {
  public:
    FixedPoint(size_t words, uint32_t whole) : words_(words) { words_[0] = whole; }

    void divide(uint32_t by) {
        uint64_t rest = 0;
        for (size_t i = first_; i < words_.size(); ++i) {
            rest = rest << 32 | words_[i];
            words_[i] = uint32_t(rest / by);
            rest %= by;
        }
        while (first_ < words_.size() && words_[first_] == 0)
            ++first_;
    }
    void add(const FixedPoint& other, bool subtracts) {
        uint64_t carry = subtracts;
        for (size_t i = words_.size(); i-- > 0;) {
            carry += words_[i] + uint64_t(subtracts ? ~other.words_[i] : other.words_[i]);
            words_[i] = uint32_t(carry);
            carry >>= 32;
        }
    }
    bool is_zero() const { return first_ == words_.size(); }
    std::span<const uint32_t> digits() const { return std::span(words_).subspan(1); }

  private:
    std::vector<uint32_t> words_;
    size_t first_ = 0;  // all before are zero, which `divide` makes use of
};

// Adds the arc tangent of 1/x so many times.
void add_arctan(FixedPoint* sum, size_t words, uint32_t times, uint32_t x, bool subtracts) {
    FixedPoint power(words, times);
    power.divide(x);
    for (uint32_t n = 1; !power.is_zero(); n += 2, subtracts = !subtracts) {
        FixedPoint term = power;
        term.divide(n);
        sum->add(term, subtracts);
        power.divide(x * x);
    }
}

struct Blowfish {
    uint32_t keys[18];
    uint32_t boxes[4][256];

    void encrypt(std::span<uint32_t, 2> block) const {
        auto [left, right] = std::pair(block[0], block[1]);
        for (size_t i = 0; i < 16; ++i) {
            left ^= keys[i];
            right ^=
                ((boxes[0][left >> 24] + boxes[1][left >> 16 & 255]) ^ boxes[2][left >> 8 & 255]) +
                boxes[3][left & 255];
            std::swap(left, right);
        }
        block[0] = right ^ keys[17];
        block[1] = left ^ keys[16];
    }
};

// It begins with the digits of pi.
const Blowfish& initial_state() {
    static const Blowfish kState = [] {
        constexpr size_t kWords = 1 + sizeof(Blowfish) / 4 + 2;  // the last ones are inexact
        FixedPoint pi(kWords, 0);
        add_arctan(&pi, kWords, 16, 5, false);
        add_arctan(&pi, kWords, 4, 239, true);
        Blowfish state;
        std::memcpy(&state, pi.digits().data(), sizeof state);
        return state;
    }();
    return kState;
}

// Reads its bytes again and again.
class Words {
  public:
    explicit Words(Bytes bytes) : bytes_(bytes) {}
    uint32_t next() {
        const auto word = big_endian<uint32_t>(bytes_.subspan(at_, 4));
        at_ = (at_ + 4) % bytes_.size();
        return word;
    }

  private:
    const Bytes bytes_;
    size_t at_ = 0;
};

void mix(Blowfish* state, Bytes key, Bytes salt = {}) {
    Words key_words(key), salt_words(salt);
    for (uint32_t& word : state->keys)
        word ^= key_words.next();
    uint32_t block[2] = {};
    const auto replace = [&](std::span<uint32_t> words) {
        for (size_t i = 0; i < words.size(); i += 2) {
            for (uint32_t& half : block)
                if (!salt.empty()) half ^= salt_words.next();
            state->encrypt(block);
            std::ranges::copy(block, words.begin() + ptrdiff_t(i));
        }
    };
    replace(state->keys);
    for (auto& box : state->boxes)
        replace(box);
}

using Block = Secret<32>;

Block hash(Bytes password, Bytes salt) {
    Blowfish state = initial_state();
    mix(&state, password, salt);
    for (int i = 0; i < 64; ++i) {
        mix(&state, salt);
        mix(&state, password);
    }
    Words text(as_bytes("OxychromaticBlowfishSwatDynamite"));
    Block out;
    for (size_t at = 0; at < out.size(); at += 8) {
        uint32_t block[2] = {text.next(), text.next()};
        for (int i = 0; i < 64; ++i)
            state.encrypt(block);
        std::memcpy(out.data() + at, block, sizeof block);  // the lowest byte first
    }
    wipe({reinterpret_cast<uint8_t*>(&state), sizeof state});
    return out;
}

}  // namespace

void derive_bcrypt_key(std::string_view passphrase, Bytes salt, uint32_t rounds,
                       std::span<uint8_t> key) {
    const Digest password = hash_of(Hash::Sha512, as_bytes(passphrase));
    const size_t blocks = (key.size() + sizeof(Block) - 1) / sizeof(Block);
    for (size_t n = 0; n < blocks; ++n) {
        std::array<uint8_t, 4> number;
        write_big_endian(n + 1, number);
        Block last = hash(password, Hasher(Hash::Sha512).add(salt).add(number).finish());
        Block sum = last;
        for (uint32_t round = 1; round < rounds; ++round) {
            last = hash(password, hash_of(Hash::Sha512, last));
            std::ranges::transform(sum, last, sum.begin(), std::bit_xor());
        }
        // Each block gives bytes all over the key.
        for (size_t i = 0; i * blocks + n < key.size() && i < sum.size(); ++i)
            key[i * blocks + n] = sum[i];
    }
}

}  // namespace torvale
