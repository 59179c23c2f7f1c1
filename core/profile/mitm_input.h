#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "options/warning.h"
#include "profile/names.h"

namespace torvale {

// What a module does to a list of the profile.
struct ListPatch {
    std::vector<std::string> insert;  // before the profile's own entries
    std::vector<std::string> append;  // after them
    bool replace = false;             // without them
};

struct ModuleHost {
    std::string name;
    std::vector<std::string> values;
    uint32_t line = 0;  // in the module, as in the next ones
};

struct ModuleRule {
    std::string text;  // type and payload
    std::string policy;
    bool has_fixed_policy = false;  // else the profile may give it another name
    bool no_resolve = false;
    bool extended_matching = false;
    bool requires_resolve = false;
    uint32_t line = 0;
};

struct ModuleRuleSet {
    struct Remote {
        std::string url;
        std::optional<uint32_t> interval;
    };
    struct File {
        std::string name;  // in the folder of module resources
    };
    struct Rules {
        std::vector<std::string> lines;
        bool can_grow = false;  // sets of the same name add their lines
    };
    struct Form {
        std::string behavior;
        std::string format;
    };

    std::string name;
    std::variant<Remote, File, Rules> source;
    bool is_domain_set = false;
    std::optional<Form> form;
};

// What an enabled module brings beside its rules for intercepted connections.
struct ModuleAdditions {
    std::optional<ListPatch> nameserver;
    std::optional<ListPatch> default_nameserver;
    std::optional<ListPatch> fake_ip_filter;
    std::vector<std::pair<std::string, std::vector<std::string>>> nameserver_policy;
    std::vector<ModuleHost> hosts;
    std::vector<ModuleRuleSet> rule_sets;
    std::vector<ModuleRule> rules;
};

// What the conversion of a profile has to know of its `mitm` section. Its reader stands above this
// room and runs first.
struct MitmInput {
    std::vector<ModuleAdditions> modules;
    std::map<std::string, std::string> policies;  // of modules, and what the profile calls them
    NameSet rule_scripts;
    NameSet dns_scripts;
    std::vector<ProfileWarning> warnings;  // about the section itself
};

// Something in a module that was left out.
struct ModuleProblem {
    size_t module = 0;
    uint32_t line = 0;
    std::string message;
};

}  // namespace torvale
