#pragma once

#include "proxy/kind.h"
#include "proxy/naive/client.h"
#include "proxy/naive/node.h"
#include "proxy/naive/share_link.h"

namespace torvale {

inline constexpr ProxyKind kNaiveKind{
    .node = {"naive", {"Naive"}, read_naive_options, build_naive},
    .links = {"naive+https naive+quic", decode_naive_link, encode_naive_link}};

}  // namespace torvale
