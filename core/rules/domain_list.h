#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/matchers.h"

namespace torvale {

using DomainList = std::vector<std::shared_ptr<const DomainMatcher>>;

// The names that a list of a profile stands for: its entries are domain patterns,
// "geosite:cn,apple" or "rule-set:one,two". An error tells the list, by this name, and the entry.
Result<DomainList> build_domain_list(std::span<const std::string> entries, std::string_view name,
                                     RuleResources& resources);

}  // namespace torvale
