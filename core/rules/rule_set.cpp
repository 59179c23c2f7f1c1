#include "rules/rule_set.h"

namespace torvale {

std::shared_ptr<const RuleSet> RuleSet::empty(RuleSetBehavior behavior) {
    RuleSet set;
    if (behavior == RuleSetBehavior::IpCidr) set.content = IpRangeSet();
    if (behavior == RuleSetBehavior::Classical) set.content = RuleProgram();
    return std::make_shared<const RuleSet>(std::move(set));
}

RuleSetBehavior RuleSet::behavior() const {
    if (std::holds_alternative<DomainSet>(content)) return RuleSetBehavior::Domain;
    if (std::holds_alternative<IpRangeSet>(content)) return RuleSetBehavior::IpCidr;
    return RuleSetBehavior::Classical;
}

size_t RuleSet::memory() const {
    if (auto* mixed = std::get_if<Mixed>(&content))
        return mixed->domains.memory() + mixed->addresses.memory();
    if (auto* domains = std::get_if<DomainSet>(&content)) return domains->memory();
    if (auto* addresses = std::get_if<IpRangeSet>(&content)) return addresses->memory();
    return std::get<RuleProgram>(content).memory();
}

}  // namespace torvale
