#include "proxy/catalogue/mixed_port.h"

#include "proxy/http/server.h"
#include "proxy/socks5/server.h"

namespace torvale {

Task<Result<>> serve_mixed(ProxyClient* client) {
    return begins_socks(client->reader.buffered()[0]) ? serve_socks(client) : serve_http(client);
}

Result<InboundServer> build_mixed_server(const ListenerOptions* options,
                                         const ServerSupplies& supplies) {
    return build_proxy_port(serve_mixed, options, supplies);
}

}  // namespace torvale
