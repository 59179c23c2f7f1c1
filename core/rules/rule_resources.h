#pragma once

#include <memory>

#include "base/matchers.h"
#include "rules/program_builder.h"

namespace torvale {

// The lists that the other sections of a profile name. The sources must outlive it.
// Without databases, theirs count as there and are empty: for whoever only checks a profile.
std::unique_ptr<RuleResources> make_rule_resources(RuleSources sources);

}  // namespace torvale
