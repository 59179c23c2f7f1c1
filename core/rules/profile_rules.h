#pragma once

#include <memory>
#include <span>

#include "base/error.h"
#include "rules/matching.h"
#include "rules/program_builder.h"
#include "rules/rule_line.h"
#include "yaml/document.h"

namespace torvale {

// The rules of a list that hold an AND or OR without conditions, and so never match.
struct EmptyRules {
    std::string list;  // "rules"
    std::string first;
    size_t count = 0;
};

struct CompiledRules {
    std::shared_ptr<RuleProgramSet> programs;
    bool misses_asn_database = false;  // a rule waits for it: download it
    std::vector<std::pair<size_t, Error>> left_out;
    std::vector<EmptyRules> empty;
};

// Compiles the rules of a profile, which has been checked: the targets exist, and sub-rules don't
// lead back to themselves. The first rule that fails ends it; its error names the place and, as its
// cause, the `GeoDatabaseFault` if that is why. But of the first `optional` rules, which others
// brought into the profile, those that fail are left out. Takes its time: not for the main loop.
Result<CompiledRules> compile_profile_rules(const TextList& rules,
                                            std::span<const SubRuleList> sub_rules,
                                            const RuleSources& sources, size_t optional = 0);

}  // namespace torvale
