#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "options/section_reader.h"

// What nodes have in common that carry IP packets, and so run a TCP/IP stack and a resolver of
// their own.
namespace torvale {

// The congestion controller of the stack, as written.
std::string read_stack_congestion(SectionReader& reader);

struct PlainDnsServer {
    SocketAddress address;
    Network network = Network::Udp;

    bool operator==(const PlainDnsServer&) const = default;
};

// "1.1.1.1", "tcp://1.1.1.1:53", "udp://[::1]" and the like.
std::optional<PlainDnsServer> parse_plain_dns_server(std::string_view text);

// Those of `servers` that a node can ask, with a remark on the others if it can ask some.
std::vector<PlainDnsServer> choose_dns_servers(SectionReader& reader,
                                               const std::vector<std::string>& servers);

}  // namespace torvale
