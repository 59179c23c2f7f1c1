#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/matchers.h"
#include "rules/rule_line.h"

namespace torvale {

using DomainList = std::vector<std::shared_ptr<const DomainMatcher>>;

// Whether an entry of such a list names other lists: "geosite:cn" or "rule-set:one".
bool names_lists(std::string_view entry);

// The names that a list of a profile stands for: its entries are domain patterns,
// "geosite:cn,apple" or "rule-set:one,two". An error tells the list, by this name, and the entry.
Result<DomainList> build_domain_list(std::span<const std::string> entries, std::string_view name,
                                     RuleResources& resources);

// Whether a rule of this type says something about a name when nothing else is known.
bool tests_names(RuleType type);

// The test of such a rule, which matches the names that it matches among a profile's rules.
Result<std::shared_ptr<const DomainMatcher>> build_name_test(const RuleTerm& rule,
                                                             RuleResources& resources);

}  // namespace torvale
