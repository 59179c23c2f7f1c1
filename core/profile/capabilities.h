#pragma once

#include <string_view>
#include <vector>

namespace torvale {

// What profiles may use of this core, as other programs ask for it.
struct Capabilities {
    std::vector<std::string_view> proxy_types;
    std::vector<std::string_view> transports;
    std::vector<std::string_view> rule_types;
    std::vector<std::string_view> shadowsocks_plugins;
};

Capabilities core_capabilities();

}  // namespace torvale
