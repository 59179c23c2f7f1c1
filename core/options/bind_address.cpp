#include "options/bind_address.h"

#include "base/host_port.h"

namespace torvale {

std::optional<SocketAddress> parse_bind_address(std::string_view text, IpAddress any) {
    const auto parts = parse_host_port(text);
    if (!parts) return {};
    if (parts->host.empty()) return SocketAddress{any, parts->port};
    const bool is_v6 = text.starts_with('[');
    const auto ip = IpAddress::parse(parts->host == "localhost" ? "127.0.0.1" : parts->host);
    if (!ip || ip->is_v4() == is_v6) return {};
    return SocketAddress{*ip, parts->port};
}

}  // namespace torvale
