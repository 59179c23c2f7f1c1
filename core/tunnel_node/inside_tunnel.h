#pragma once

#include <memory>

#include "tunnel_node/tunnel_session.h"

namespace torvale {

// Connections and datagrams inside a session, which lasts as long as they do.
Task<Result<std::unique_ptr<Stream>>> connect_inside(std::shared_ptr<TunnelSession> session,
                                                     SocketAddress to);
Result<std::unique_ptr<PacketSession>> open_udp_inside(std::shared_ptr<TunnelSession> session);

}  // namespace torvale
