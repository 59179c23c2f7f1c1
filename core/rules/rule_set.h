#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "base/ip_range_set.h"
#include "base/slot.h"
#include "geo/domain_set.h"
#include "rules/program.h"
#include "rules/rule_set_kind.h"

namespace torvale {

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
    size_t memory() const;  // about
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

    // Somebody looks addresses up in it, so domains would be of no use there.
    void use_for_addresses() { is_used_for_addresses_ = true; }
    bool is_used_for_addresses() const { return is_used_for_addresses_; }

  private:
    std::optional<RuleSetBehavior> declared_;
    Slot<RuleSet> content_;
    std::atomic<bool> is_used_for_addresses_ = false;
};

using RuleSetTable = std::map<std::string, std::shared_ptr<RuleSetSlot>, std::less<>>;

}  // namespace torvale
