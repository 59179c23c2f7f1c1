#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "geo/hash_index.h"

namespace torvale {

// Finds which of many keywords a name contains, without trying each of them.
class KeywordSet {
  public:
    struct Keyword {
        std::string text;
        uint32_t number;
    };
    static constexpr uint32_t kNone = HashIndex::kNone;

    KeywordSet() = default;
    explicit KeywordSet(std::vector<Keyword> keywords);  // by ascending number

    // The lowest number from `lowest` on of a keyword that the name contains, else kNone.
    uint32_t find_in(std::string_view name, uint32_t lowest = 0) const;

    bool is_empty() const { return keywords_.empty(); }

  private:
    std::vector<Keyword> keywords_;
    HashIndex index_;                  // position in keywords_; empty when there are few of them
    std::vector<uint8_t> has_length_;  // whether a keyword has as many bytes
};

}  // namespace torvale
