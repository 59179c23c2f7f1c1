#pragma once

#include "proxy/gost_relay/client.h"
#include "proxy/gost_relay/node.h"
#include "proxy/kind.h"

namespace torvale {

inline constexpr ProxyKind kGostRelayKind{
    .node = {"gost-relay", {"GostRelay"}, read_gost_relay_options, build_gost_relay}};

}  // namespace torvale
