#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/ip_range_set.h"
#include "base/slot.h"
#include "geo/domain_set.h"
#include "rules/program.h"

namespace torvale {

enum class RuleSetBehavior : uint8_t { Domain, IpCidr, Classical };

// A list of domains, of networks or of whole rules that profiles refer to by name. Immutable.
struct RuleSet {
    struct Mixed {
        DomainSet domains;
        IpRangeSet addresses;
    };
    std::variant<DomainSet, IpRangeSet, Mixed, RuleProgram> content;
    uint64_t rule_count = 0;

    static std::shared_ptr<const RuleSet> empty(RuleSetBehavior behavior);

    RuleSetBehavior behavior() const;
    size_t memory() const;
};

// A rule set under its name. Its provider replaces the content, and all that refers to the slot
// follows.
class RuleSetSlot {
  public:
    // Without a declared behavior any content will do.
    explicit RuleSetSlot(std::optional<RuleSetBehavior> declared)
        : declared_(declared),
          content_(RuleSet::empty(declared.value_or(RuleSetBehavior::Classical))) {}

    std::optional<RuleSetBehavior> declared() const { return declared_; }

    // On the main loop, like everything that matches. Never null.
    const RuleSet& get() const { return *content_.get(); }
    std::shared_ptr<const RuleSet> share() const { return content_.share(); }
    void replace(std::shared_ptr<const RuleSet> content) { content_.replace(std::move(content)); }

  private:
    std::optional<RuleSetBehavior> declared_;
    Slot<RuleSet> content_;
};

using RuleSetTable = std::map<std::string, std::shared_ptr<RuleSetSlot>, std::less<>>;

}  // namespace torvale
