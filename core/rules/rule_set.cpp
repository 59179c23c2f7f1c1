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

}  // namespace torvale
