#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rules/condition.h"
#include "rules/rule_index.h"

namespace torvale {

// One list of rules, compiled: a profile's, a sub-rule's or a classical rule set's. Immutable.
// Plain rules about names, networks and URLs are found by an index, so that neither their number
// nor their order matters; the others are tried one by one.
struct RuleProgram {
    struct Other {
        uint32_t rule;
        uint32_t networks_before;  // in `networks`
        Condition test;
    };

    RuleListing rules;
    std::vector<uint32_t> targets;  // of each rule, by number

    HostIndex hosts;
    HostIndex all_hosts;  // of rules for which each name of the connection counts
    NetworkIndex source_networks;
    NetworkIndex networks;  // of destinations
    UrlIndex urls;
    std::vector<Other> others;

    bool names_rule_sets = false;  // of its profile, some perhaps in vain
    bool reads_requests = false;   // URLs or user agents
    std::vector<std::shared_ptr<const RuleSetSlot>> mixed_sets;  // whose rules may read them too

    size_t memory() const;  // about
};

}  // namespace torvale
