#pragma once

#include <memory>

#include "vpn/session.h"

namespace torvale {

// Connections and datagrams inside a session, which lasts as long as they do.
Task<Result<std::unique_ptr<Stream>>> connect_inside(std::shared_ptr<VpnSession> session,
                                                     SocketAddress to);
Result<std::unique_ptr<PacketSession>> open_udp_inside(std::shared_ptr<VpnSession> session);

}  // namespace torvale
