#pragma once

#include "proxy/kind.h"
#include "proxy/snell/client.h"
#include "proxy/snell/listener.h"
#include "proxy/snell/node.h"
#include "proxy/snell/server.h"

namespace torvale {

inline constexpr ProxyKind kSnellKind{
    .node = {"snell", {"Snell"}, read_snell_options, build_snell},
    .listener = {"snell", {"Snell"}, read_snell_listener, build_snell_server}};

}  // namespace torvale
