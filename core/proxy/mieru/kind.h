#pragma once

#include "proxy/kind.h"
#include "proxy/mieru/client.h"
#include "proxy/mieru/listener.h"
#include "proxy/mieru/node.h"
#include "proxy/mieru/server.h"
#include "proxy/mieru/share_link.h"

namespace torvale {

inline constexpr ProxyKind kMieruKind{
    .node = {"mieru", {"Mieru"}, read_mieru_options, build_mieru},
    .listener = {"mieru", {"Mieru"}, read_mieru_listener, build_mieru_server},
    .links = {"mierus", decode_mieru_link, encode_mieru_link}};

}  // namespace torvale
