#pragma once

#include "async/task.h"
#include "base/error.h"
#include "server/proxy_port.h"

namespace torvale {

// The HTTP proxy, from the first byte of the client on. CONNECT requests end in the tunnel; all
// others are forwarded one after the other.
Task<Result<>> serve_http(ProxyClient* client);

Result<InboundServer> build_http_server(const ListenerOptions* options,
                                        const ServerSupplies& supplies);

}  // namespace torvale
