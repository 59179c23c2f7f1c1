#pragma once

#include <optional>

#include "base/address.h"

namespace torvale {

// Absent when the socket has none of that kind, or one that isn't IP.
std::optional<SocketAddress> local_address_of(int socket);
std::optional<SocketAddress> peer_address_of(int socket);

}  // namespace torvale
