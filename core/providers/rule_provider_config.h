#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "options/warning.h"
#include "providers/provider_fetch.h"
#include "rules/rule_set_kind.h"
#include "yaml/value.h"

namespace torvale {

// One entry of a profile's `rule-providers`.
struct RuleProviderConfig {
    using Behavior = RuleSetBehavior;
    using Format = RuleSetFormat;
    struct Inline {
        std::vector<std::string> rules;
    };
    struct File {
        std::string path;
    };

    std::string name;
    std::variant<Inline, File, ProviderFetch> source;
    uint32_t interval = 0;  // seconds; 0: no updates
    std::optional<Behavior> behavior;
    std::optional<Format> format;
    std::vector<std::string> payload;  // rules beside those of a file or download
    bool reads_module_file = false;    // a module's own, where the profile itself may not look
    YamlMapping raw;                   // as written
};

// Takes the mappings of a profile by name, and throws an `OptionError`.
std::vector<RuleProviderConfig> read_rule_providers(const YamlMapping& providers,
                                                    std::vector<ProfileWarning>& warnings);

}  // namespace torvale
