#include "rules/rule_set.h"

namespace torvale {

std::shared_ptr<const RuleSet> RuleSet::empty(RuleSetBehavior behavior) {
    RuleSet set;
    if (behavior == RuleSetBehavior::IpCidr) set.content = IpRangeSet();
    if (behavior == RuleSetBehavior::Classical) set.content = RuleProgram();
    return std::make_shared<const RuleSet>(std::move(set));
}

}  // namespace torvale
