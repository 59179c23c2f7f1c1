#pragma once

#include "async/task.h"
#include "base/error.h"
#include "server/proxy_client.h"

namespace torvale {

// The SOCKS servers, from the first byte of the client on. They end when the tunnel has taken the
// connection over; after an error it is only to be closed.
Task<Result<>> serve_socks4(ProxyClient* client);  // with names, as in SOCKS4a
Task<Result<>> serve_socks5(ProxyClient* client);

}  // namespace torvale
