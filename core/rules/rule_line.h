#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/address.h"
#include "base/error.h"
#include "base/number_ranges.h"
#include "regex/pattern.h"
#include "rules/rule_type.h"

namespace torvale {

// One test of a rule, checked and converted. AND, OR, NOT and SUB-RULE hold further ones.
struct RuleTerm {
    RuleType type = RuleType::Match;
    std::string payload;  // names of hosts in lower case, all else as written
    std::variant<std::monostate, IpNetwork, Network, std::vector<NumberRange>,
                 std::vector<std::string>, Pattern>
        value;  // the payload of types that aren't matched as text
    std::vector<RuleTerm> terms;
    bool src = false;               // tests where the connection comes from
    bool no_resolve = false;        // no name is resolved for the sake of this test
    bool requires_resolve = false;  // of SCRIPT: the name is resolved first
};

struct RuleLine {
    RuleTerm term;
    std::string target;  // an outbound or group; of SUB-RULE the list that matching enters
    std::string text;    // the line as it was given
    bool extended_matching = false;
};

struct SubRuleList {
    std::string name;
    std::vector<RuleLine> rules;
};

// Reads "TYPE,payload,target,options...", a line of a profile's rules or sub-rules. The errors are
// the ones that users see. Whether the names in it exist is for the caller to check.
Result<RuleLine> parse_rule_line(std::string_view line);

// Reads a line of a classical rule set, which has no target; it gets DIRECT.
Result<RuleLine> parse_rule_set_line(std::string_view line);

// Calls `visit` with the term and then with everything inside it, in the order of the text.
template <class Visit>
void for_each_term(const RuleTerm& term, Visit&& visit) {
    visit(term);
    for (const RuleTerm& inner : term.terms)
        for_each_term(inner, visit);
}

}  // namespace torvale
