#pragma once

#include <optional>

#include "base/address.h"
#include "base/error.h"
#include "netstack/ip.h"
#include "netstack/link.h"

namespace torvale::netstack {

bool is_echo_request(const IpPacket& packet);
bool has_right_icmp_checksum(const IpPacket& packet);

// Answers an echo request as the host that was asked. False: the request was
// damaged, or the link has no room.
bool answer_echo(const IpPacket& request, Link& link);

// What a router or a host says about a TCP segment that was sent to it.
struct TcpComplaint {
    SocketAddress source;  // of the segment
    SocketAddress destination;
    uint32_t sequence;
    ErrorKind kind;
    std::optional<size_t> mtu;  // present: it was only too long
};
std::optional<TcpComplaint> read_tcp_complaint(const IpPacket& packet);

}  // namespace torvale::netstack
