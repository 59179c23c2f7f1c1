#include "proxy/catalogue/kinds.h"

#include <algorithm>

#include "proxy/anytls/kind.h"
#include "proxy/catalogue/mixed_port.h"
#include "proxy/gost_relay/kind.h"
#include "proxy/http/kind.h"
#include "proxy/hysteria/kind.h"
#include "proxy/hysteria2/kind.h"
#include "proxy/masque/kind.h"
#include "proxy/mieru/kind.h"
#include "proxy/naive/kind.h"
#include "proxy/openvpn/kind.h"
#include "proxy/plain/kind.h"
#include "proxy/shadowquic/kind.h"
#include "proxy/shadowsocks/kind.h"
#include "proxy/snell/kind.h"
#include "proxy/socks5/kind.h"
#include "proxy/ssh/kind.h"
#include "proxy/ssr/kind.h"
#include "proxy/trojan/kind.h"
#include "proxy/tuic/kind.h"
#include "proxy/vless/kind.h"
#include "proxy/vmess/kind.h"
#include "proxy/wireguard/kind.h"
#include "rules/inbound_types.h"

namespace torvale {
namespace {

// One a line, so that several hands can add theirs.
// clang-format off
constexpr const ProxyKind* kKinds[] = {
    &kDirectKind,
    &kRejectKind,
    &kShadowsocksKind,
    &kVmessKind,
    &kVlessKind,
    &kTrojanKind,
    &kHysteria2Kind,
    &kTuicKind,
    &kAnyTlsKind,
    &kSocks5Kind,
    &kHttpKind,
    &kWireGuardKind,
    &kMasqueKind,
    &kOpenVpnKind,
    &kHysteriaKind,
    &kShadowsocksRKind,
    &kSnellKind,
    &kMieruKind,
    &kSshKind,
    &kShadowQuicKind,
    &kDnsKind,
    &kRematchKind,
    &kGostRelayKind,
    &kNaiveKind,
    &kRedirKind,
    &kTProxyKind,
    &kTunnelKind,
    &kMixedKind,
    &kHysteria2RealmKind,
};
// clang-format on

static_assert(std::ranges::all_of(kKinds,
                                  [](const ProxyKind* kind) {
                                      const std::string_view name = kind->listener.inbound.name;
                                      return name.empty() || is_inbound_type(name);
                                  }),
              "IN-TYPE rules have no word for the connections of a listener");

template <class TypeOf>
const ProxyKind* find(std::string_view type, TypeOf type_of) {
    if (type.empty()) return nullptr;  // as it is where a kind has no nodes or no listeners
    const auto found = std::ranges::find(kKinds, type, type_of);
    return found == std::end(kKinds) ? nullptr : *found;
}

}  // namespace

std::span<const ProxyKind* const> proxy_kinds() {
    return kKinds;
}

const ProxyKind* find_node_kind(std::string_view type) {
    return find(type, [](const ProxyKind* kind) { return kind->node.type; });
}

const ProxyKind* find_listener_kind(std::string_view type) {
    return find(type, [](const ProxyKind* kind) { return kind->listener.type; });
}

}  // namespace torvale
