/*
 * Ties the openvpn node type to its option reader and its builder.
 */
#pragma once

#include "proxy/kind.h"
#include "proxy/openvpn/client.h"
#include "proxy/openvpn/node.h"

namespace torvale {

inline constexpr ProxyKind kOpenVpnKind{
    .node = {"openvpn", {"OpenVPN"}, read_openvpn_options, build_openvpn}};

}  // namespace torvale
