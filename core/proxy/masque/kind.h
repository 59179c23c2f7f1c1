#pragma once

#include "proxy/kind.h"
#include "proxy/masque/client.h"
#include "proxy/masque/node.h"

namespace torvale {

inline constexpr ProxyKind kMasqueKind{
    .node = {"masque", {"Masque"}, read_masque_options, build_masque}};

}  // namespace torvale
