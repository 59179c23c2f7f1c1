#pragma once

#include "proxy/kind.h"
#include "proxy/wireguard/client.h"
#include "proxy/wireguard/node.h"

namespace torvale {

inline constexpr ProxyKind kWireGuardKind{
    .node = {"wireguard", {"WireGuard"}, read_wireguard_options, build_wireguard}};

}  // namespace torvale
