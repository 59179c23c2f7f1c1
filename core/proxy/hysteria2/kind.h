#pragma once

#include "proxy/hysteria2/client.h"
#include "proxy/hysteria2/listener.h"
#include "proxy/hysteria2/node.h"
#include "proxy/hysteria2/realm_listener.h"
#include "proxy/hysteria2/realm_service.h"
#include "proxy/hysteria2/server.h"
#include "proxy/hysteria2/share_link.h"
#include "proxy/kind.h"

namespace torvale {

inline constexpr ProxyKind kHysteria2Kind{
    .node = {"hysteria2", {"Hysteria2"}, read_hysteria2_options, build_hysteria2},
    .listener = {"hysteria2", {"Hysteria2"}, read_hysteria2_listener, build_hysteria2_server},
    .links = {"hysteria2 hy2 hysteria2+realm hy2+realm", decode_hysteria2_link,
              encode_hysteria2_link}};

// Its connections end in the server itself, so that they have no name.
inline constexpr ProxyKind kHysteria2RealmKind{
    .listener = {"hysteria2-realm", {}, read_realm_listener, build_realm_service}};

}  // namespace torvale
