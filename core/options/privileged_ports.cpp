#include "options/privileged_ports.h"

#include <algorithm>

namespace torvale {

bool remove_privileged_ports(std::vector<ListenPorts>& ports) {
    std::vector<ListenPorts> free;
    for (const auto& [ip, first, last] : ports) {
        if (first == 0) free.push_back({ip, 0, 0});
        if (last >= kFirstFreePort) free.push_back({ip, std::max(first, kFirstFreePort), last});
    }
    if (free == ports) return false;
    ports = std::move(free);
    return true;
}

ProfileWarning warn_of_privileged_port(std::string path, std::string key) {
    return {.level = ProfileWarning::Level::Info,
            .code = "privileged_port",
            .path = std::move(path),
            .message = "ports below 1024 are not opened: Android apps cannot listen on them",
            .key = std::move(key)};
}

}  // namespace torvale
