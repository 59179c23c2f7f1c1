#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <unordered_map>

#include "base/address.h"

// Whose socket it is, as the kernel tells at once. Nothing: there is no such socket.
namespace torvale {

struct SocketOwner {
    uint32_t inode = 0;  // the socket's number; 0: its program has closed it
    uid_t user = 0;
};

std::optional<SocketOwner> find_socket(Network network, const SocketAddress& source,
                                       const SocketAddress& counterpart);

// All that programs hold, but for listeners. To go through them takes the system a while.
using SocketOwners = std::unordered_map<SocketAddress, SocketOwner>;
SocketOwners list_sockets(Network network);

// Whether the program at `source` has closed its TCP socket, of which the kernel still sends what
// was written.
bool is_abandoned(const SocketAddress& source, const SocketAddress& counterpart);

// Whose program is at the other end of a TCP connection within this machine. Nothing: it has gone.
std::optional<uid_t> user_beyond(int connection);

// Who would get a TCP connection to this address.
std::optional<SocketOwner> find_listener(const SocketAddress& address);

}  // namespace torvale
