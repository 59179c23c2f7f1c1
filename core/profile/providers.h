#pragma once

#include <string_view>
#include <vector>

#include "group/config.h"
#include "options/warning.h"
#include "profile/rule_provider_config.h"
#include "regex/pattern.h"
#include "yaml/value.h"

namespace torvale {

// Both take the mappings of a profile by name, and throw an `OptionError`.
std::vector<ProxyProviderConfig> read_proxy_providers(const YamlMapping& providers,
                                                      std::vector<ProfileWarning>& warnings);
std::vector<RuleProviderConfig> read_rule_providers(const YamlMapping& providers,
                                                    std::vector<ProfileWarning>& warnings);

Pattern compile_pattern(std::string_view pattern);  // throws an `OptionError`

// The patterns of a filter, which stand between backticks. A name passes when one of them matches.
std::vector<Pattern> compile_filter(std::string_view filter);

}  // namespace torvale
