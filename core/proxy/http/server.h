#pragma once

#include "async/task.h"
#include "base/error.h"
#include "server/proxy_client.h"
#include "tls/connector.h"

namespace torvale {

// The HTTP proxy, from the first byte of the client on. CONNECT requests end in the tunnel; all
// others are forwarded one after the other. `tls` is for servers that are named by an https URL,
// and may be null.
Task<Result<>> serve_http(ProxyClient* client, TlsConnector* tls);

}  // namespace torvale
