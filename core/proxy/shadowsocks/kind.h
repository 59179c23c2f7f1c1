#pragma once

#include "proxy/kind.h"
#include "proxy/shadowsocks/link.h"
#include "proxy/shadowsocks/listener.h"
#include "proxy/shadowsocks/node.h"

namespace torvale {

inline constexpr ProxyKind kShadowsocksKind{
    .node = {"ss", {"Shadowsocks"}, read_shadowsocks_options},
    .listener = {"shadowsocks", {"ShadowSocks"}, read_shadowsocks_listener},
    .links = {"ss", decode_shadowsocks_link, encode_shadowsocks_link}};

}  // namespace torvale
