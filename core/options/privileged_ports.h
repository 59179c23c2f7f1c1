#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "options/listener_config.h"
#include "options/warning.h"

// Ports that only the system may open, on Android.
namespace torvale {

inline constexpr uint16_t kFirstFreePort = 1024;

// Port 0, which leaves the choice to the system, isn't one.
inline bool is_privileged(uint16_t port) {
    return port > 0 && port < kFirstFreePort;
}

// True when there were some.
bool remove_privileged_ports(std::vector<ListenPorts>& ports);

ProfileWarning warn_of_privileged_port(std::string path, std::string key);

}  // namespace torvale
