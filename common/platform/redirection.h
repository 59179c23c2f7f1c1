#pragma once

#include "base/address.h"
#include "base/error.h"

namespace torvale {

// Traffic that the system's packet filter steers to the core although it was sent elsewhere. There
// are two ways: `redirect` rewrites the destination and remembers the old one; `tproxy` leaves it,
// so that the socket must accept what is meant for any address.

// For a socket that isn't bound yet. Needs the right to administer the network.
Result<> accept_for_any_address(int socket);

// Has each datagram tell where it was sent to.
void report_destinations(int socket);

// Where a redirected connection was to go.
Result<SocketAddress> original_destination(int socket);

}  // namespace torvale
