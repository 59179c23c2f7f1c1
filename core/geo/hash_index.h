#pragma once

#include <cstdint>
#include <limits>
#include <string_view>
#include <vector>

namespace torvale {

// A hash that grows with a text towards its front, so that one walk from the end of a name gives
// the hashes of all its endings.
class BackwardHash {
  public:
    void add(char c) { state_ = (state_ ^ static_cast<uint8_t>(c)) * 0x100000001B3; }
    uint64_t value() const { return state_ ^ state_ >> 32; }

    static uint64_t of(std::string_view text) {
        BackwardHash hash;
        for (size_t i = text.size(); i > 0; i--)
            hash.add(text[i - 1]);
        return hash.value();
    }

  private:
    uint64_t state_ = 0xCBF29CE484222325;
};

// Finds numbers by the hash of what they stand for. Immutable; looking up allocates nothing.
class HashIndex {
  public:
    struct Entry {
        uint64_t hash;
        uint32_t number;
    };
    static constexpr uint32_t kNone = std::numeric_limits<uint32_t>::max();

    HashIndex() = default;
    explicit HashIndex(std::vector<Entry> entries);

    bool is_empty() const { return entries_.empty(); }

    // The lowest number from `lowest` on that was entered with this hash and passes the test, which
    // is to compare the texts; else kNone.
    template <class Test>
    uint32_t find(uint64_t hash, uint32_t lowest, Test test) const {
        if (slots_.empty()) return kNone;
        size_t slot = hash & (slots_.size() - 1);
        while (slots_[slot] != kNone && entries_[slots_[slot]].hash != hash)
            slot = (slot + 1) & (slots_.size() - 1);
        if (slots_[slot] == kNone) return kNone;
        for (size_t i = first_from(slots_[slot], lowest); i < entries_.size(); i++) {
            if (entries_[i].hash != hash) break;
            if (test(entries_[i].number)) return entries_[i].number;
        }
        return kNone;
    }

  private:
    size_t first_from(size_t start, uint32_t lowest) const;

    std::vector<Entry> entries_;   // sorted by hash and number
    std::vector<uint32_t> slots_;  // where the entries of a hash begin; at most half are taken
};

}  // namespace torvale
