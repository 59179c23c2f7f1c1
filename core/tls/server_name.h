#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/address.h"

namespace torvale {

// What a certificate is made out to: a host name or an IP address.
struct ServerName {
    std::string text;
    std::optional<IpAddress> ip;

    static std::optional<ServerName> parse(std::string_view text);
};

}  // namespace torvale
