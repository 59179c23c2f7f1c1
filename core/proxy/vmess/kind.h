#pragma once

#include "proxy/kind.h"
#include "proxy/vmess/client.h"
#include "proxy/vmess/listener.h"
#include "proxy/vmess/node.h"
#include "proxy/vmess/server.h"
#include "proxy/vmess/share_link.h"

namespace torvale {

inline constexpr ProxyKind kVmessKind{
    .node = {"vmess", {"Vmess"}, read_vmess_options, build_vmess},
    .listener = {"vmess", {"Vmess"}, read_vmess_listener, build_vmess_server},
    .links = {"vmess", decode_vmess_link, encode_vmess_link}};

}  // namespace torvale
