#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/address.h"
#include "geo/hash_index.h"
#include "geo/keyword_set.h"
#include "regex/pattern_set.h"
#include "rules/condition.h"
#include "rules/rule_type.h"

namespace torvale {

// What listings show of each rule, in little memory. Searches compare names with it, too.
class RuleListing {
  public:
    // `written`: what people see in place of the payload; empty: just that.
    void add(RuleType type, bool src, std::string_view payload, std::string_view written);

    uint32_t size() const { return static_cast<uint32_t>(rules_.size()); }
    std::string_view type(uint32_t rule) const;
    std::string_view payload(uint32_t rule) const;
    std::string_view shown_payload(uint32_t rule) const;

    size_t memory() const { return rules_.capacity() * sizeof(Rule) + payloads_.capacity(); }

  private:
    struct Rule {
        uint32_t payload_end;
        RuleType type;
        bool src;
    };
    std::vector<Rule> rules_;
    std::string payloads_;
    std::map<uint32_t, std::string> written_;
};

constexpr uint32_t kNoRule = HashIndex::kNone;

// The rules of a list that test host names, wherever they stand in it. `find` gives the lowest one
// from `lowest` on that matches, if it is below `best`, else `best`, without trying each.
class HostIndex {
  public:
    struct Rule {
        uint32_t number;
        std::variant<criterion::Host::Match, Pattern> test;
    };

    HostIndex() = default;
    HostIndex(std::vector<Rule> rules, const RuleListing& listing);  // in their order

    uint32_t find(std::string_view host, uint32_t lowest, uint32_t best,
                  const RuleListing& listing) const;

    size_t size() const { return size_; }

  private:
    uint32_t find_by_ending(std::string_view host, uint32_t lowest,
                            const RuleListing& listing) const;

    size_t size_ = 0;
    HashIndex exact_;
    HashIndex suffixes_;
    HashIndex wildcards_by_ending_;  // by the labels behind the last wildcard
    std::vector<uint32_t> other_wildcards_;
    KeywordSet keywords_;
    PatternSet patterns_;
    std::vector<uint32_t> pattern_rules_;
};

// The same for rules about networks, which also have positions among each other.
class NetworkIndex {
  public:
    struct Rule {
        uint32_t number;
        IpNetwork network;
        bool resolve;  // a name, to get its address
    };

    NetworkIndex() = default;
    explicit NetworkIndex(std::vector<Rule> rules);

    uint32_t find(const IpAddress& address, uint32_t lowest, uint32_t best) const;

    uint32_t size() const { return static_cast<uint32_t>(rules_.size()); }
    uint32_t rule_at(uint32_t position) const { return rules_[position].number; }
    uint32_t first_from(uint32_t rule) const;              // a position, maybe behind the last
    uint32_t next_that_resolves(uint32_t position) const;  // this one included

  private:
    std::vector<Rule> rules_;
    std::vector<uint32_t> resolving_;               // positions
    HashIndex index_;                               // of positions
    std::vector<uint8_t> v4_lengths_, v6_lengths_;  // the prefix lengths that occur
};

// The same for patterns of URLs.
class UrlIndex {
  public:
    struct Rule {
        uint32_t number;
        Pattern pattern;
    };

    UrlIndex() = default;
    UrlIndex(std::vector<Rule> rules, const RuleListing& listing);

    uint32_t find(std::string_view url, uint32_t lowest, uint32_t best) const;

    const std::vector<uint32_t>& rules() const { return rules_; }

  private:
    PatternSet patterns_;
    std::vector<uint32_t> rules_;
};

}  // namespace torvale
