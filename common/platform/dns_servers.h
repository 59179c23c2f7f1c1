#pragma once

#include <string_view>
#include <vector>

#include "base/address.h"

namespace torvale {

// The DNS servers that the system uses. Where a service on this machine stands before them, those
// that it asks itself. Reads small files.
std::vector<SocketAddress> system_dns_servers();

std::vector<SocketAddress> parse_resolv_conf(std::string_view text);

}  // namespace torvale
