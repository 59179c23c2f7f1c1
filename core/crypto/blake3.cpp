/*
 * Hashes bytes as a binary tree of 1024-byte chunks, and derives keys with the same tree under
 * other flags. read_tree splits the input and recurses, and read_chunk chains the 64-byte blocks
 * of one chunk; both hand back a Node whose last compression has not run yet. A parent turns its
 * two children into chaining values, while hash marks the one node left at the top as the root and
 * compresses it for output. Key and mode pass unchanged to both sides of a split.
 */
#include "crypto/blake3.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>

namespace torvale {
namespace {

constexpr size_t kBlock = 64, kChunk = 1024;

enum Flag : uint32_t {
    kChunkStart = 1,
    kChunkEnd = 2,
    kParent = 4,
    kRoot = 8,
    kDeriveKeyContext = 32,
    kDeriveKeyMaterial = 64,
};

using Words = std::array<uint32_t, 8>;
using Block = std::array<uint32_t, 16>;

constexpr Words kInitial = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                            0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
constexpr uint8_t kPermutation[] = {2, 6, 3, 10, 7, 0, 4, 13, 1, 11, 12, 5, 9, 14, 15, 8};

void mix(Block& state, int a, int b, int c, int d, uint32_t x, uint32_t y) {
    state[a] += state[b] + x;
    state[d] = std::rotr(state[d] ^ state[a], 16);
    state[c] += state[d];
    state[b] = std::rotr(state[b] ^ state[c], 12);
    state[a] += state[b] + y;
    state[d] = std::rotr(state[d] ^ state[a], 8);
    state[c] += state[d];
    state[b] = std::rotr(state[b] ^ state[c], 7);
}

// The last compression of a chunk or of a parent. It waits, since only the root's is marked.
struct Node {
    Words key;
    Block block;
    // The chunk's place in the whole input, counted from 0; parents carry 0.
    uint64_t chunk;
    uint32_t length;
    uint32_t flags;

    Block compress() const {
        Block state = {key[0],          key[1],
                       key[2],          key[3],
                       key[4],          key[5],
                       key[6],          key[7],
                       kInitial[0],     kInitial[1],
                       kInitial[2],     kInitial[3],
                       uint32_t(chunk), uint32_t(chunk >> 32),
                       length,          flags};
        Block m = block;
        for (int round = 0; round < 7; ++round) {
            mix(state, 0, 4, 8, 12, m[0], m[1]);
            mix(state, 1, 5, 9, 13, m[2], m[3]);
            mix(state, 2, 6, 10, 14, m[4], m[5]);
            mix(state, 3, 7, 11, 15, m[6], m[7]);
            mix(state, 0, 5, 10, 15, m[8], m[9]);
            mix(state, 1, 6, 11, 12, m[10], m[11]);
            mix(state, 2, 7, 8, 13, m[12], m[13]);
            mix(state, 3, 4, 9, 14, m[14], m[15]);
            Block permuted;
            for (size_t i = 0; i < m.size(); ++i)
                permuted[i] = m[kPermutation[i]];
            m = permuted;
        }
        // The first line needs the upper half before the key goes into it, so the two can't be
        // swapped. A chaining value takes just the lower eight words; the upper eight serve root
        // output beyond 32 bytes.
        for (size_t i = 0; i < 8; ++i) {
            state[i] ^= state[i + 8];
            state[i + 8] ^= key[i];
        }
        return state;
    }

    Words chaining_value() const {
        const Block state = compress();
        Words value;
        std::copy_n(state.begin(), value.size(), value.begin());
        return value;
    }
};

Node read_chunk(const Words& key, uint32_t mode, Bytes data, uint64_t chunk) {
    Node node{key, {}, chunk, 0, mode | kChunkStart};
    while (true) {
        const Bytes part = data.first(std::min(data.size(), kBlock));
        // Zeros pad a short last block, and `length` tells them from zeros in the data.
        node.block = {};
        std::ranges::copy(part, reinterpret_cast<uint8_t*>(node.block.data()));
        node.length = static_cast<uint32_t>(part.size());
        data = data.subspan(part.size());
        // Tested after a block is taken, so empty input still gives one block of length 0, and 64
        // bytes give one full block with no empty one behind it.
        if (data.empty()) break;
        node.key = node.chaining_value();
        // Drops kChunkStart after the first block. A chunk of at most 64 bytes never gets here and
        // carries both start and end.
        node.flags = mode;
    }
    node.flags |= kChunkEnd;
    return node;
}

Node read_tree(const Words& key, uint32_t mode, Bytes data, uint64_t chunk) {
    if (data.size() <= kChunk) return read_chunk(key, mode, data, chunk);
    // The left side takes the largest power of two of chunks that leaves something on the right.
    const size_t left = kChunk * std::bit_floor((data.size() - 1) / kChunk);
    // Chunk numbers run on across the split: 2049 bytes part into 2048 and 1, and the right side
    // is chunk 0 + 2048 / 1024 = 2.
    const Words values[] = {
        read_tree(key, mode, data.first(left), chunk).chaining_value(),
        read_tree(key, mode, data.subspan(left), chunk + left / kChunk).chaining_value()};
    // A parent starts from the tree's key, not from a child's value; the two 32-byte values fill
    // its block exactly.
    Node parent{key, {}, 0, kBlock, mode | kParent};
    std::memcpy(parent.block.data(), values, sizeof values);
    return parent;
}

void hash(const Words& key, uint32_t mode, Bytes data, std::span<uint8_t> out) {
    Node root = read_tree(key, mode, data, 0);
    root.flags |= kRoot;
    // The root is compressed once, which limits `out` to 64 bytes.
    const Block words = root.compress();
    assert(out.size() <= sizeof words);
    std::memcpy(out.data(), words.data(), out.size());
}

static_assert(std::endian::native == std::endian::little, "words are read and written in place");

}  // namespace

Secret<32> blake3(Bytes data) {
    Secret<32> digest;
    hash(kInitial, 0, data, digest);
    return digest;
}

void blake3_derive_key(Bytes context, Bytes key, std::span<uint8_t> out) {
    Words context_key;
    hash(kInitial, kDeriveKeyContext, context,
         {reinterpret_cast<uint8_t*>(context_key.data()), sizeof context_key});
    // The context's hash takes the place of kInitial, so other contexts give unrelated keys from
    // the same material.
    hash(context_key, kDeriveKeyMaterial, key, out);
}

}  // namespace torvale
