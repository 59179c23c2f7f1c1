#pragma once

#include "proxy/kind.h"
#include "proxy/snell/listener.h"
#include "proxy/snell/node.h"

namespace torvale {

inline constexpr ProxyKind kSnellKind{.node = {"snell", {"Snell"}, read_snell_options},
                                      .listener = {"snell", {"Snell"}, read_snell_listener}};

}  // namespace torvale
