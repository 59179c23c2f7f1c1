#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "options/warning.h"
#include "outbound/node_config.h"
#include "profile/names.h"
#include "providers/proxy_provider_config.h"
#include "proxy/catalogue/read_node.h"
#include "yaml/value.h"

namespace torvale {

struct ProfileNodes {
    std::vector<NodeConfig> accepted;
    std::vector<RefusedNode> set_aside;
};

// Both throw an `OptionError`. The names of the nodes join `names`.
ProfileNodes read_nodes(const YamlSequence& entries, const std::vector<uint32_t>& lines,
                        ProfileNames& names, std::vector<ProfileWarning>& warnings);
void check_provider_nodes(const std::vector<ProxyProviderConfig>& providers,
                          std::vector<ProfileWarning>& warnings);

// Every `dialer-proxy` must lead somewhere, and not in a circle.
void check_dialers(const std::vector<NodeConfig>& nodes, const ProfileNames& names);

}  // namespace torvale
