#include "base/host_port.h"

#include <utility>

#include "base/number.h"
#include "base/text.h"

namespace torvale {
namespace {

using HostAndPortText = std::pair<std::string_view, std::string_view>;

std::optional<HostAndPortText> split(std::string_view text) {
    if (text.starts_with('[')) {
        const auto parts = split_once(text.substr(1), "]");
        if (!parts || !parts->second.starts_with(':')) return {};
        return {{parts->first, parts->second.substr(1)}};
    }
    const auto parts = split_once(text, ":");
    if (!parts || parts->second.contains(':')) return {};
    return parts;
}

}  // namespace

std::optional<HostPort> parse_host_port(std::string_view text) {
    const auto parts = split(text);
    if (!parts) return {};
    const auto port = parse_written_number<uint16_t>(parts->second);
    if (!port) return {};
    return HostPort{parts->first, *port};
}

std::optional<SocketAddress> parse_socket_address(std::string_view text) {
    const auto parts = parse_host_port(text);
    const auto ip = parts ? IpAddress::parse(parts->host) : std::nullopt;
    if (!ip) return {};
    return SocketAddress{*ip, parts->port};
}

std::optional<HostPort> parse_listen_address(std::string_view text) {
    const auto parts = split(text);
    if (!parts || parts->first.find_first_of("[]") != text.npos ||
        parts->second.find_first_of(":[]") != text.npos)
        return {};
    return HostPort{parts->first, parse_number<uint16_t>(parts->second).value_or(0)};
}

}  // namespace torvale
