#pragma once

#include "proxy/kind.h"
#include "server/proxy_port.h"

namespace torvale {

// HTTP and SOCKS on one port: the client's first byte tells which it speaks.
Task<Result<>> serve_mixed(ProxyClient* client);

Result<InboundServer> build_mixed_server(const ListenerOptions* options,
                                         const ServerSupplies& supplies);

inline constexpr ProxyKind kMixedKind{
    .listener = {"mixed", InboundKind::Socks5, read_socks_port, build_mixed_server}};

}  // namespace torvale
