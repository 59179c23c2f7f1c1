#pragma once

#include "proxy/kind.h"
#include "proxy/shadowquic/client.h"
#include "proxy/shadowquic/listener.h"
#include "proxy/shadowquic/node.h"
#include "proxy/shadowquic/server.h"

namespace torvale {

inline constexpr ProxyKind kShadowQuicKind{
    .node = {"shadowquic", {"ShadowQuic"}, read_shadowquic_options, build_shadowquic},
    .listener = {"shadowquic", {"ShadowQuic"}, read_shadowquic_listener, build_shadowquic_server}};

}  // namespace torvale
