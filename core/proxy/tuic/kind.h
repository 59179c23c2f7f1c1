#pragma once

#include "proxy/kind.h"
#include "proxy/tuic/client.h"
#include "proxy/tuic/listener.h"
#include "proxy/tuic/node.h"
#include "proxy/tuic/server.h"
#include "proxy/tuic/share_link.h"

namespace torvale {

inline constexpr ProxyKind kTuicKind{
    .node = {"tuic", {"Tuic"}, read_tuic_options, build_tuic},
    .listener = {"tuic", {"Tuic"}, read_tuic_listener, build_tuic_server},
    .links = {"tuic", decode_tuic_link, encode_tuic_link}};

}  // namespace torvale
