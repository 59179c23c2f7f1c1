#pragma once

#include "proxy/kind.h"
#include "proxy/vless/client.h"
#include "proxy/vless/listener.h"
#include "proxy/vless/node.h"
#include "proxy/vless/server.h"
#include "proxy/vless/share_link.h"

namespace torvale {

inline constexpr ProxyKind kVlessKind{
    .node = {"vless", {"Vless"}, read_vless_options, build_vless},
    .listener = {"vless", {"Vless"}, read_vless_listener, build_vless_server},
    .links = {"vless", decode_vless_link, encode_vless_link}};

}  // namespace torvale
