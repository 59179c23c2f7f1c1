#pragma once

#include "proxy/kind.h"
#include "proxy/trojan/client.h"
#include "proxy/trojan/listener.h"
#include "proxy/trojan/node.h"
#include "proxy/trojan/server.h"
#include "proxy/trojan/share_link.h"

namespace torvale {

inline constexpr ProxyKind kTrojanKind{
    .node = {"trojan", {"Trojan"}, read_trojan_options, build_trojan},
    .listener = {"trojan", {"Trojan"}, read_trojan_listener, build_trojan_server},
    .links = {"trojan", decode_trojan_link, encode_trojan_link}};

}  // namespace torvale
