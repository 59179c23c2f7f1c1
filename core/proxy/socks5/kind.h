#pragma once

#include "proxy/kind.h"
#include "proxy/socks5/client.h"
#include "proxy/socks5/node.h"
#include "proxy/socks5/server.h"
#include "proxy/socks5/share_link.h"

namespace torvale {

inline constexpr ProxyKind kSocks5Kind{
    .node = {"socks5", {"Socks5"}, read_socks5_options, build_socks5},
    .listener = {"socks", InboundKind::Socks5, read_socks_port, build_socks_server},
    .links = {"socks socks5 socks5h", decode_socks5_link, encode_socks5_link}};

}  // namespace torvale
