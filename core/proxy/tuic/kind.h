#pragma once

#include "proxy/kind.h"
#include "proxy/tuic/link.h"
#include "proxy/tuic/listener.h"
#include "proxy/tuic/node.h"

namespace torvale {

inline constexpr ProxyKind kTuicKind{.node = {"tuic", {"Tuic"}, read_tuic_options},
                                     .listener = {"tuic", {"Tuic"}, read_tuic_listener},
                                     .links = {"tuic", decode_tuic_link, encode_tuic_link}};

}  // namespace torvale
