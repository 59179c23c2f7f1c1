#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/error.h"
#include "geo/geo_databases.h"
#include "rules/program.h"
#include "rules/rule_line.h"
#include "rules/rule_set.h"

namespace torvale {

// Where rules find what they name.
struct RuleSources {
    std::shared_ptr<GeoDatabases> geo;
    const RuleSetTable* rule_sets;
};

// The names that the programs of one profile share, each with a number.
class NameTable {
  public:
    uint32_t number_of(const std::string& name);
    std::vector<std::string> take() && { return std::move(names_); }

  private:
    std::vector<std::string> names_;
    std::unordered_map<std::string, uint32_t> numbers_;
};

// What the rules of a profile may do and those of a rule set may not: enter sub-rules, run scripts,
// go without an ASN database for now.
struct ProfileRuleScope {
    NameTable targets;
    NameTable scripts;
    std::map<std::string, uint32_t, std::less<>> sub_rules;  // programs by name
    bool misses_asn_database = false;
};

// Compiles one list of rules.
class ProgramBuilder {
  public:
    // Errors name the list. Without a scope these are the rules of a classical rule set.
    ProgramBuilder(std::string list, const RuleSources& sources, ProfileRuleScope* scope)
        : list_(std::move(list)), sources_(sources), scope_(scope) {}

    // A rule that fails leaves no trace.
    Result<> add(const RuleLine& line);

    // What went wrong with the rule that would be next.
    Error error_at_next(std::string_view text, const Error& error) const;

    RuleProgram finish() &&;

  private:
    Result<Condition> compile(const RuleTerm& term);
    Result<std::vector<Condition>> compile_all(const std::vector<RuleTerm>& terms);
    Result<Condition> compile_country(const RuleTerm& term);
    Result<Condition> compile_as_number(const RuleTerm& term);
    Result<Condition> compile_rule_set(const RuleTerm& term);
    void place(uint32_t rule, Condition condition);

    std::string list_;
    const RuleSources& sources_;
    ProfileRuleScope* scope_;
    RuleProgram program_;

    // What the indexes are made of in the end.
    std::vector<HostIndex::Rule> hosts_, all_hosts_;
    std::vector<NetworkIndex::Rule> source_networks_, networks_;
    std::vector<UrlIndex::Rule> urls_;
};

}  // namespace torvale
