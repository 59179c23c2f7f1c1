#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "rules/condition.h"
#include "rules/rule_type.h"
#include "rules/runs.h"

namespace torvale {

// One list of rules, compiled: a profile's, a sub-rule's or a classical rule set's. Immutable. Its
// entries cover the rules in their order. Many plain rules of one kind in a row share an entry that
// finds the first of them that matches without trying each.
struct RuleProgram {
    struct Entry {
        uint32_t first;  // of the rules that it covers
        uint32_t end;
        std::variant<Condition, std::unique_ptr<DomainRun>, std::unique_ptr<NetworkRun>,
                     std::unique_ptr<UrlRun>>
            test;
    };

    RuleListing rules;
    std::vector<uint32_t> targets;  // of each rule, by number
    std::vector<Entry> entries;

    size_t memory() const;  // about
};

}  // namespace torvale
