#pragma once

#include "proxy/kind.h"
#include "proxy/vless/link.h"
#include "proxy/vless/listener.h"
#include "proxy/vless/node.h"

namespace torvale {

inline constexpr ProxyKind kVlessKind{.node = {"vless", {"Vless"}, read_vless_options},
                                      .listener = {"vless", {"Vless"}, read_vless_listener},
                                      .links = {"vless", decode_vless_link, encode_vless_link}};

}  // namespace torvale
