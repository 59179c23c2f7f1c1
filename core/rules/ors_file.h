#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "rules/rule_set.h"
#include "rules/rule_set_kind.h"

namespace torvale {

// The compact form of rule sets of domains or of networks, as compressed files hold it. Reading one
// takes a fraction of the time that its texts would take.
std::string write_ors(const DomainSet& domains, uint64_t rule_count);
std::string write_ors(const IpRangeSet& addresses, uint64_t rule_count);

// Fails when the file is damaged, holds something else than expected, or would take more than
// `size_limit` bytes unpacked.
Result<RuleSet> read_ors(std::string_view file, std::optional<RuleSetBehavior> expected,
                         uint64_t size_limit);

}  // namespace torvale
