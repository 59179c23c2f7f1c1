#pragma once

#include "proxy/kind.h"
#include "proxy/shadowquic/listener.h"
#include "proxy/shadowquic/node.h"

namespace torvale {

inline constexpr ProxyKind kShadowQuicKind{
    .node = {"shadowquic", {"ShadowQuic"}, read_shadowquic_options},
    .listener = {"shadowquic", {"ShadowQuic"}, read_shadowquic_listener}};

}  // namespace torvale
