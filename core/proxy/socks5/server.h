#pragma once

#include "async/task.h"
#include "base/error.h"
#include "server/proxy_port.h"

namespace torvale {

// The SOCKS server of both versions, from the first byte of the client on. It ends when the tunnel
// has taken the connection over; after an error it is only to be closed.
Task<Result<>> serve_socks(ProxyClient* client);

// Whether a client that begins so speaks SOCKS.
bool begins_socks(uint8_t first_byte);

Result<InboundServer> build_socks_server(const ListenerOptions* options,
                                         const ServerSupplies& supplies);

}  // namespace torvale
