#pragma once

#include "proxy/hysteria/client.h"
#include "proxy/hysteria/node.h"
#include "proxy/hysteria/share_link.h"
#include "proxy/kind.h"

namespace torvale {

inline constexpr ProxyKind kHysteriaKind{
    .node = {"hysteria", {"Hysteria"}, read_hysteria_options, build_hysteria},
    .links = {"hysteria", decode_hysteria_link, encode_hysteria_link}};

}  // namespace torvale
