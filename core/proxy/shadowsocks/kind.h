#pragma once

#include "proxy/kind.h"
#include "proxy/shadowsocks/client.h"
#include "proxy/shadowsocks/listener.h"
#include "proxy/shadowsocks/node.h"
#include "proxy/shadowsocks/server.h"
#include "proxy/shadowsocks/share_link.h"

namespace torvale {

inline constexpr ProxyKind kShadowsocksKind{
    .node = {"ss", {"Shadowsocks"}, read_shadowsocks_options, build_shadowsocks},
    .listener = {"shadowsocks",
                 {"ShadowSocks"},
                 read_shadowsocks_listener,
                 build_shadowsocks_server},
    .links = {"ss", decode_shadowsocks_link, encode_shadowsocks_link}};

}  // namespace torvale
