#pragma once

#include "proxy/kind.h"
#include "proxy/ssr/client.h"
#include "proxy/ssr/node.h"
#include "proxy/ssr/share_link.h"

namespace torvale {

inline constexpr ProxyKind kShadowsocksRKind{
    .node = {"ssr", {"ShadowsocksR"}, read_ssr_options, build_ssr},
    .links = {"ssr", decode_ssr_link, encode_ssr_link}};

}  // namespace torvale
