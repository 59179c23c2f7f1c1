#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "mitm/modules/builder.h"

namespace torvale::mitm {

using ModuleRule = ipc::MitmModuleRule;
using RuleSetSource = decltype(ipc::MitmModuleRuleSet::source);

// Routing rules of a module and the sets of rules that they name.
class RuleReader {
  public:
    // A set that a YAML module describes apart from its rules.
    struct Provider {
        std::string key;
        RuleSetSource source;
        ipc::MitmRuleProviderKind kind;
    };

    explicit RuleReader(ModuleBuilder& module) : module_(module) {}

    void add_section(std::string name) { sections_.insert(std::move(name)); }
    void add_provider(std::string name, Provider provider) {
        providers_.insert_or_assign(std::move(name), std::move(provider));
    }

    Taken<> read(std::string_view line, uint32_t number);
    Taken<> read_remote(std::string_view line, uint32_t number);  // "URL, policy=..."

    // A rule of the set that the section `[Ruleset NAME]` is.
    Taken<> read_member(std::string_view section, std::string_view line, uint32_t number);

  private:
    struct Options {
        std::vector<std::string_view> fields;
        bool has(std::string_view word) const;
    };

    Taken<ModuleRule> read_rule(std::string_view line);
    Taken<ModuleRule> read_set(std::string_view source, std::string_view policy,
                               const Options& options, bool is_domain_set);
    ipc::MitmModuleRuleSet& intern(std::string_view key, const RuleSetSource& source,
                                   bool is_domain_set,
                                   const std::optional<ipc::MitmRuleProviderKind>& kind = {});

    ModuleBuilder& module_;
    std::set<std::string, std::less<>> sections_;
    std::map<std::string, Provider, std::less<>> providers_;
    std::map<std::string, size_t> sets_;  // positions, by name
};

// "TYPE,VALUE[,no-resolve]" of a line without a policy.
Taken<std::string> read_rule_of_set(std::string_view line);

// The rule as lines of a profile have it: a value with commas stands in quotes there, else what
// follows the first one would be taken for something else.
std::string write_for_profile(std::string_view rule);

}  // namespace torvale::mitm
