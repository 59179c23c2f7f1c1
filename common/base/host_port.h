#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/address.h"

namespace torvale {

struct HostPort {
    std::string_view host;  // a part of the text that was read; IPv6 without its brackets
    uint16_t port = 0;
};

// "host:port", where an IPv6 address stands in brackets. The port must be there and be a number.
std::optional<HostPort> parse_host_port(std::string_view text);

// The same for an address to listen on, where a missing or unusable port number counts as 0.
std::optional<HostPort> parse_listen_address(std::string_view text);

// "IP:port", in the same form.
std::optional<SocketAddress> parse_socket_address(std::string_view text);

}  // namespace torvale
