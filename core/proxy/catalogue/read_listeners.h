#pragma once

#include <string>
#include <vector>

#include "options/listener_config.h"
#include "options/profile_target.h"
#include "options/warning.h"
#include "yaml/value.h"

namespace torvale {

struct ProfileListeners {
    std::vector<ListenerConfig> listeners;
    std::vector<TunnelConfig> tunnels;
    std::vector<std::string> skipped;  // names of listeners that this core can't serve
};

// Reads what a profile's root says of listeners beside its ports: `listeners`, `tunnels` and the
// short forms `ss-config`, `vmess-config` and `tuic-server`. Throws an `OptionError`.
ProfileListeners read_listeners(const YamlMapping& root, std::vector<ProfileWarning>& warnings,
                                ProfileTarget target = ProfileTarget::Desktop);

}  // namespace torvale
