#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/address.h"
#include "base/error.h"

namespace torvale {

// What a certificate is made out to: a host name or an IP address.
struct ServerName {
    std::string text;
    std::optional<IpAddress> ip;

    static std::optional<ServerName> parse(std::string_view text);

    // The one that a connection is set to, else the host that is dialed.
    static Result<ServerName> choose(std::string_view set, std::string_view host);
};

}  // namespace torvale
