#pragma once

#include "proxy/kind.h"
#include "proxy/mieru/link.h"
#include "proxy/mieru/listener.h"
#include "proxy/mieru/node.h"

namespace torvale {

inline constexpr ProxyKind kMieruKind{.node = {"mieru", {"Mieru"}, read_mieru_options},
                                      .listener = {"mieru", {"Mieru"}, read_mieru_listener},
                                      .links = {"mierus", decode_mieru_link, encode_mieru_link}};

}  // namespace torvale
