/*
 * Gathers the functions that read, build, decode and encode HTTP nodes, listeners and links into
 * one constant, so that a single name stands for all.
 */
#pragma once

#include "proxy/http/client.h"
#include "proxy/http/node.h"
#include "proxy/http/server.h"
#include "proxy/http/share_link.h"
#include "proxy/kind.h"

namespace torvale {

inline constexpr ProxyKind kHttpKind{
    .node = {"http", {"Http"}, read_http_options, build_http},
    .listener = {"http", InboundKind::Http, read_http_port, build_http_server},
    .links = {"http https", decode_http_link, encode_http_link}};

}  // namespace torvale
