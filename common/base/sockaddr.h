#pragma once

#include <sys/socket.h>

#include <optional>

#include "base/address.h"

namespace torvale {

// Writes the address as system calls take it and returns its length. A socket of family AF_INET6
// takes IPv4 peers only in their mapped form; name its family for that.
socklen_t to_sockaddr(const SocketAddress& address, sockaddr_storage& out,
                      int socket_family = AF_UNSPEC);

// Absent for anything but IPv4 and IPv6.
std::optional<SocketAddress> from_sockaddr(const sockaddr_storage& from);

}  // namespace torvale
