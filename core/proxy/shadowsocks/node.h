#pragma once

#include <string>
#include <variant>

#include "options/endpoint.h"
#include "options/plugins.h"
#include "options/udp_over_stream.h"
#include "outbound/node_config.h"

namespace torvale {

struct ShadowsocksOptions : NodeOptions {
    // TLS stands for the plugins that hide behind another site's handshake.
    using Plugin = std::variant<std::monostate, SimpleObfs, WebSocketPlugin, NodeTls>;

    Endpoint server;
    std::string password;
    std::string cipher;
    Plugin plugin;
    UdpOverStream udp_over_tcp;
};

std::shared_ptr<const NodeOptions> read_shadowsocks_options(SectionReader& reader);

}  // namespace torvale
