#pragma once

#include "proxy/kind.h"
#include "proxy/plain/listeners.h"
#include "proxy/plain/nodes.h"

// What profiles list among the protocols, but that is none.
namespace torvale {

inline constexpr ProxyKind kDirectKind{.node = {"direct", OutboundKind::Direct, {}, build_direct}};
inline constexpr ProxyKind kRejectKind{.node = {"reject", OutboundKind::Reject, {}, build_reject}};
inline constexpr ProxyKind kDnsKind{.node = {"dns", OutboundKind::Dns, {}, build_dns}};
inline constexpr ProxyKind kRematchKind{
    .node = {"rematch", OutboundKind::Rematch, read_rematch_options, build_rematch}};

inline constexpr ProxyKind kRedirKind{
    .listener = {"redir", InboundKind::Redir, read_steered_port, build_redirected_port}};
inline constexpr ProxyKind kTProxyKind{
    .listener = {"tproxy", InboundKind::TProxy, read_steered_port, build_transparent_port}};
inline constexpr ProxyKind kTunnelKind{
    .listener = {"tunnel", InboundKind::Tunnel, read_forwarding_port, build_forwarding_port}};

}  // namespace torvale
