#pragma once

#include <optional>
#include <vector>

#include "base/address.h"
#include "profile/tun_config.h"

namespace torvale {

// What a profile asks of the device, the addresses that it gets, and whom it serves. With equal
// options, one that runs may stay.
struct TunOptions {
    TunConfig config;
    std::optional<IpNetwork> v4;
    std::optional<IpNetwork> v6;
    std::vector<IpNetwork> fake_addresses;  // lead nowhere but to this core
    bool only_this_machine = false;         // and what runs on it, rather than neighbours, too

    bool operator==(const TunOptions&) const = default;
};

}  // namespace torvale
