#include "crypto/blake2s.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>

namespace torvale {
namespace {

constexpr size_t kBlock = 64;

constexpr std::array<uint32_t, 8> kInitial = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                              0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
constexpr uint8_t kOrder[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
    {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4},
    {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13},
    {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11},
    {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5},
    {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0},
};

class State {
  public:
    State(size_t length, Bytes key) {
        assert(key.size() <= 32);
        words_ = kInitial;
        words_[0] ^= 0x01010000 ^ static_cast<uint32_t>(key.size() << 8 | length);
        if (key.empty()) return;
        std::ranges::copy(key, block_.begin());
        used_ = kBlock;
    }

    State& add(Bytes data) {
        while (!data.empty()) {
            if (used_ == kBlock) {  // the last block is mixed in another way
                length_ += kBlock;
                mix_block(false);
                used_ = 0;
            }
            const size_t taken = std::min(kBlock - used_, data.size());
            std::ranges::copy(data.first(taken), block_.begin() + static_cast<ptrdiff_t>(used_));
            used_ += taken;
            data = data.subspan(taken);
        }
        return *this;
    }

    void finish(std::span<uint8_t> out) {
        length_ += used_;
        std::fill(block_.begin() + static_cast<ptrdiff_t>(used_), block_.end(), uint8_t{0});
        mix_block(true);
        std::memcpy(out.data(), words_.data(), out.size());
        wipe({reinterpret_cast<uint8_t*>(words_.data()), sizeof words_});
    }

  private:
    void mix_block(bool is_last) {
        std::array<uint32_t, 16> m, v;
        std::memcpy(m.data(), block_.data(), kBlock);
        std::ranges::copy(words_, v.begin());
        std::ranges::copy(kInitial, v.begin() + 8);
        v[12] ^= static_cast<uint32_t>(length_);
        v[13] ^= static_cast<uint32_t>(length_ >> 32);
        if (is_last) v[14] = ~v[14];
        const auto mix = [&v](int a, int b, int c, int d, uint32_t x, uint32_t y) {
            v[a] += v[b] + x;
            v[d] = std::rotr(v[d] ^ v[a], 16);
            v[c] += v[d];
            v[b] = std::rotr(v[b] ^ v[c], 12);
            v[a] += v[b] + y;
            v[d] = std::rotr(v[d] ^ v[a], 8);
            v[c] += v[d];
            v[b] = std::rotr(v[b] ^ v[c], 7);
        };
        for (const auto& order : kOrder) {
            for (int i = 0; i < 4; ++i)
                mix(i, 4 + i, 8 + i, 12 + i, m[order[2 * i]], m[order[2 * i + 1]]);
            for (int i = 0; i < 4; ++i)
                mix(i, 4 + (i + 1) % 4, 8 + (i + 2) % 4, 12 + (i + 3) % 4, m[order[8 + 2 * i]],
                    m[order[9 + 2 * i]]);
        }
        for (size_t i = 0; i < 8; ++i)
            words_[i] ^= v[i] ^ v[i + 8];
    }

    std::array<uint32_t, 8> words_;
    Secret<kBlock> block_;
    size_t used_ = 0;  // of the block
    uint64_t length_ = 0;
};
static_assert(std::endian::native == std::endian::little);

}  // namespace

Blake2sDigest blake2s(std::initializer_list<Bytes> data) {
    State state(32, {});
    for (const Bytes piece : data)
        state.add(piece);
    Blake2sDigest digest;
    state.finish(digest);
    return digest;
}

Blake2sDigest blake2s_hmac(Bytes key, std::initializer_list<Bytes> data) {
    Secret<kBlock> inner;
    if (key.size() > kBlock)
        std::ranges::copy(blake2s({key}), inner.begin());
    else
        std::ranges::copy(key, inner.begin());
    Secret<kBlock> outer = inner;
    for (uint8_t& byte : inner)
        byte ^= 0x36;
    for (uint8_t& byte : outer)
        byte ^= 0x5c;
    State state(32, {});
    state.add(inner);
    for (const Bytes piece : data)
        state.add(piece);
    Blake2sDigest digest;
    state.finish(digest);
    return blake2s({outer, digest});
}

std::array<uint8_t, 16> blake2s_mac(Bytes key, std::initializer_list<Bytes> data) {
    State state(16, key);
    for (const Bytes piece : data)
        state.add(piece);
    std::array<uint8_t, 16> mac;
    state.finish(mac);
    return mac;
}

}  // namespace torvale
