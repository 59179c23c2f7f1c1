#pragma once

#include <string>
#include <vector>

#include "group/config.h"
#include "options/warning.h"
#include "profile/names.h"
#include "providers/proxy_provider_config.h"
#include "yaml/value.h"

namespace torvale {

// A group as its entry says, before anyone has looked whether its members exist. Throws an
// `OptionError`. Notes become warnings once the group is accepted.
GroupConfig read_group(const YamlMapping& entry, std::vector<OptionNote>& notes);

// Reads all groups and settles their members. `nodes` are the accepted ones, in order. The names of
// the groups join `names`.
std::vector<GroupConfig> read_groups(const YamlSequence& entries,
                                     const std::vector<uint32_t>& lines,
                                     const std::vector<std::string>& nodes,
                                     const std::vector<ProxyProviderConfig>& providers,
                                     ProfileNames& names, std::vector<ProfileWarning>& warnings);

// The group GLOBAL for a profile without one: everything there is.
GroupConfig make_global_group(const std::vector<std::string>& nodes,
                              const std::vector<GroupConfig>& groups, bool has_mesh);

}  // namespace torvale
