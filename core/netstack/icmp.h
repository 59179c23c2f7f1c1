#pragma once

#include "netstack/ip.h"
#include "netstack/link.h"

namespace torvale::netstack {

bool is_echo_request(const IpPacket& packet);
bool has_right_icmp_checksum(const IpPacket& packet);

// Answers an echo request as the host that was asked. False: the request was damaged, or the link
// has no room.
bool answer_echo(const IpPacket& request, Link& link);

}  // namespace torvale::netstack
