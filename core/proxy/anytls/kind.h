#pragma once

#include "proxy/anytls/client.h"
#include "proxy/anytls/listener.h"
#include "proxy/anytls/node.h"
#include "proxy/anytls/server.h"
#include "proxy/anytls/share_link.h"
#include "proxy/kind.h"

namespace torvale {

inline constexpr ProxyKind kAnyTlsKind{
    .node = {"anytls", {"AnyTLS"}, read_anytls_options, build_anytls},
    .listener = {"anytls", {"AnyTLS"}, read_anytls_listener, build_anytls_server},
    .links = {"anytls", decode_anytls_link, encode_anytls_link}};

}  // namespace torvale
