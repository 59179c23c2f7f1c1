#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "mitm/modules/interception.h"
#include "options/warning.h"
#include "profile/names.h"
#include "rules/rule_line.h"
#include "yaml/document.h"

namespace torvale {

struct ProfileRules {
    TextList rules;                 // checked; those of modules first
    std::vector<uint32_t> origins;  // of these: positions in the profile's list of modules
    std::vector<SubRuleList> sub_rules;
};

// What rules may refer to.
struct RuleReferences {
    const ProfileNames& outbounds;
    NameSet rule_sets;
    NameSet scripts;
};

// Checks every rule of a profile and its modules. Throws an `OptionError`; a module's rule that
// can't work is only left out, and noted there.
ProfileRules read_rules(
    TextList rules, const std::vector<uint32_t>& lines,
    const std::vector<std::pair<std::string, std::vector<std::string>>>& sub_rules,
    mitm::Interception& interception, const RuleReferences& references,
    std::vector<ProfileWarning>& warnings);

// The first of the rule sets that a rule names and that isn't there; null: all are.
const std::string* find_missing_rule_set(const RuleTerm& rule, const NameSet& rule_sets);

}  // namespace torvale
