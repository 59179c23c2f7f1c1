#pragma once

#include <optional>
#include <string_view>

#include "base/address.h"

namespace torvale {

// "host:port" to listen on. The host is an IP address, "localhost", or missing, which means `any`.
std::optional<SocketAddress> parse_bind_address(std::string_view text, IpAddress any);

}  // namespace torvale
