#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/matchers.h"

namespace torvale {

// Hundreds of thousands of domain patterns in a few bytes each, as profiles write them: "a.b" is
// that name, "+.a.b" also everything below it, ".a.b" only what is below it, and a label "*" stands
// for any one label. Immutable; a lookup takes about a microsecond whatever the set's size.
//
// Inside it is a trie over the reversed names, its nodes numbered level by level from the root 0.
// `edges` has for every node, in that order, a 0 for each child and then a 1; `labels` has the
// child's byte for each 0, so that the label at i leads to node i + 1. `ends` marks the nodes where
// a key ends. This is also the form that rule-set files store.
class DomainSet final : public DomainMatcher {
  public:
    struct Trie {
        std::vector<uint64_t> ends;
        std::vector<uint64_t> edges;
        std::vector<uint8_t> labels;
    };

    // Longer names exist nowhere: no protocol can carry them.
    static constexpr size_t kLongestName = 255;

    DomainSet() = default;  // matches nothing

    // A trie from outside is checked whole: whatever passes can be searched safely.
    static Result<DomainSet> from_trie(Trie trie);

    bool matches(std::string_view name) const override;

    // The patterns again, sorted. Fails with `BudgetExceeded` when they and a line feed for each
    // take more than `most` bytes: a small trie can stand for many long names.
    Result<std::vector<std::string>> patterns(uint64_t most) const;

    bool is_empty() const { return trie_.edges.empty(); }
    const Trie& trie() const { return trie_; }
    size_t memory() const;

  private:
    friend class DomainSetBuilder;

    explicit DomainSet(Trie trie);

    Trie trie_;
    std::vector<uint32_t> starts_;  // where the edges of every 32nd node begin
};

// Collects the patterns of one set.
class DomainSetBuilder {
  public:
    // Fails on a text that is no domain pattern; nothing is added then.
    Result<void> add(std::string_view pattern);

    DomainSet build() &&;

  private:
    struct Key {
        uint64_t next = 0;  // bytes to compare without touching the text
        uint32_t start = 0;
        uint32_t size = 0;
    };

    void sort(std::span<Key> keys, size_t depth) const;

    std::string text_;
    std::vector<Key> keys_;
};

}  // namespace torvale
