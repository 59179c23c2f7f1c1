#pragma once

#include "proxy/kind.h"
#include "proxy/ssr/link.h"
#include "proxy/ssr/node.h"

namespace torvale {

inline constexpr ProxyKind kShadowsocksRKind{.node = {"ssr", {"ShadowsocksR"}, read_ssr_options},
                                             .links = {"ssr", decode_ssr_link, encode_ssr_link}};

}  // namespace torvale
