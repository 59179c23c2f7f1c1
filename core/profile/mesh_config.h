#pragma once

#include <cstdint>
#include <string>

namespace torvale {

// The `mesh.tailscale` section of a profile: this core's own node in a tailnet.
struct MeshConfig {
    std::string hostname;
    std::string auth_key;
    std::string control_url;  // empty: the default
    std::string state_dir;
    bool ephemeral = false;
    bool accept_routes = false;
    std::string exit_node;
    bool exit_node_allow_lan_access = false;
    std::string dialer_proxy;
    std::string interface_name;
    int64_t routing_mark = 0;

    bool operator==(const MeshConfig&) const = default;
};

}  // namespace torvale
