#pragma once

#include "proxy/kind.h"
#include "proxy/masque/node.h"

namespace torvale {

inline constexpr ProxyKind kMasqueKind{.node = {"masque", {"Masque"}, read_masque_options}};

}  // namespace torvale
