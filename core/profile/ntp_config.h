#pragma once

#include <cstdint>
#include <string>

namespace torvale {

// The `ntp` section of a profile.
struct NtpConfig {
    bool enable = false;
    std::string server;
    uint16_t port = 0;
    uint32_t interval = 0;  // minutes
    std::string dialer_proxy;
    bool write_to_system = false;
};

}  // namespace torvale
