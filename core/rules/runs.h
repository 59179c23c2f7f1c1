#pragma once

#include <cstdint>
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
    void add(RuleType type, bool src, std::string_view payload);

    uint32_t size() const { return static_cast<uint32_t>(rules_.size()); }
    std::string_view type(uint32_t rule) const;
    std::string_view payload(uint32_t rule) const;

    size_t memory() const { return rules_.capacity() * sizeof(Rule) + payloads_.capacity(); }

  private:
    struct Rule {
        uint32_t payload_end;
        RuleType type;
        bool src;
    };
    std::vector<Rule> rules_;
    std::string payloads_;
};

constexpr uint32_t kNoRule = HashIndex::kNone;

// Rules about host names that stand in a row. `find` gives the lowest rule from `lowest` on that
// matches, else kNoRule, as if each were tried in turn.
class DomainRun {
  public:
    // The tests of the rules from `first` on: `test::Host` and `test::HostPattern`.
    DomainRun(std::vector<Condition> tests, uint32_t first, bool any_name,
              const RuleListing& listing);

    uint32_t find(std::string_view host, uint32_t lowest, const RuleListing& listing) const;

    bool any_name() const { return any_name_; }  // all names of the connection count

  private:
    uint32_t find_by_ending(std::string_view host, uint32_t lowest,
                            const RuleListing& listing) const;

    HashIndex exact_;
    HashIndex suffixes_;
    HashIndex wildcards_by_ending_;  // by the labels behind the last wildcard
    std::vector<uint32_t> other_wildcards_;
    KeywordSet keywords_;
    PatternSet patterns_;
    std::vector<uint32_t> pattern_rules_;
    bool any_name_;
};

// The same for rules about networks.
class NetworkRun {
  public:
    NetworkRun(std::vector<IpNetwork> networks, uint32_t first, AddressChoice address);

    uint32_t find(const IpAddress& address, uint32_t lowest) const;

    AddressChoice address() const { return address_; }

  private:
    std::vector<IpNetwork> networks_;
    uint32_t first_;
    AddressChoice address_;
    HashIndex index_;
    std::vector<uint8_t> v4_lengths_, v6_lengths_;  // the prefix lengths that occur
};

// The same for patterns of URLs.
class UrlRun {
  public:
    UrlRun(std::vector<PatternSet::Member> patterns, uint32_t first)
        : patterns_(std::move(patterns), Letters::Exact), first_(first) {}

    uint32_t find(std::string_view url, uint32_t lowest) const;

  private:
    PatternSet patterns_;
    uint32_t first_;
};

}  // namespace torvale
