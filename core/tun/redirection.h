#pragma once

#include <optional>

#include "base/address.h"

namespace torvale {

// Where a packet was going before the system's packet filter sent it to `destination`. Absent: it
// was going there.
std::optional<SocketAddress> redirected_from(Network transport, const SocketAddress& source,
                                             const SocketAddress& destination);

}  // namespace torvale
