#pragma once

#include "proxy/kind.h"
#include "proxy/trojan/link.h"
#include "proxy/trojan/listener.h"
#include "proxy/trojan/node.h"

namespace torvale {

inline constexpr ProxyKind kTrojanKind{.node = {"trojan", {"Trojan"}, read_trojan_options},
                                       .listener = {"trojan", {"Trojan"}, read_trojan_listener},
                                       .links = {"trojan", decode_trojan_link, encode_trojan_link}};

}  // namespace torvale
