#pragma once

#include "proxy/kind.h"
#include "proxy/vmess/link.h"
#include "proxy/vmess/listener.h"
#include "proxy/vmess/node.h"

namespace torvale {

inline constexpr ProxyKind kVmessKind{.node = {"vmess", {"Vmess"}, read_vmess_options},
                                      .listener = {"vmess", {"Vmess"}, read_vmess_listener},
                                      .links = {"vmess", decode_vmess_link, encode_vmess_link}};

}  // namespace torvale
