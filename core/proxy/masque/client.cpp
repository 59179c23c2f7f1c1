#include "proxy/masque/client.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "log/log.h"
#include "outbound/node_stack.h"
#include "proxy/masque/carriers.h"
#include "proxy/masque/relay.h"
#include "proxy/masque/settings.h"
#include "vpn/outbound.h"

namespace torvale {
namespace {

using masque::Mode;
using masque::Node;
using masque::VpnSettings;

Task<Result<std::shared_ptr<VpnSession>>> open_session(std::shared_ptr<const Node> node,
                                                       DialContext context) {
    constexpr size_t kLeastForIpv6 = 1280;
    CO_TRY(context.enter(node->dial.name));  // else it dials itself
    const VpnSettings& settings = *node->settings;
    VpnSession::Settings session{.stack = {.addresses = settings.addresses, .mtu = settings.mtu},
                                 .congestion = settings.congestion,
                                 .dns_servers = settings.dns_servers,
                                 .has_detour = !node->dial.dialer_proxy.empty()};
    if (settings.mode == Mode::Http2)
        co_return std::make_shared<VpnSession>(
            session, CO_TRY(co_await masque::open_over_http2(node, std::move(context))),
            node->scope);
    const auto tunnel = CO_TRY(co_await masque::open_over_http3(node, std::move(context)));
    session.stack.mtu = std::min(settings.mtu, tunnel.longest_packet);
    if (session.stack.mtu < kLeastForIpv6)
        std::erase_if(session.stack.addresses,
                      [](const IpAddress& address) { return !address.is_v4(); });
    co_return std::make_shared<VpnSession>(session, tunnel.carrier, node->scope);
}

}  // namespace

Result<std::shared_ptr<Outbound>> build_masque(const NodeConfig& node,
                                               const NodeSupplies& supplies) {
    constexpr auto kUsualLimit = std::chrono::seconds(10);
    if (!supplies.tls) return fail(ErrorKind::Unsupported, "there is no TLS here");
    const auto settings = std::make_shared<const VpnSettings>(
        TRY(masque::read_settings(static_cast<const MasqueOptions&>(*node.options))));
    TRY(supplies.tls->get(settings->tls));  // to learn of wrong keys now
    const auto own = std::make_shared<const Node>(settings, supplies.tls, dial_settings_of(node),
                                                  supplies.scope);
    NodeInfo info = vpn_node_info(node, own->dial, settings->server);
    if (settings->mode == Mode::Connections) {
        info.udp = false;
        if (node.udp) log_warning("MASQUE L4 proxy does not support UDP; disabling it");
        return masque::make_relay(own, std::move(info));
    }
    const auto limit = settings->handshake_limit.count() ? settings->handshake_limit : kUsualLimit;
    return make_vpn_outbound(
        {.info = std::move(info),
         .has_detour = !own->dial.dialer_proxy.empty(),
         .resolves_inside = !settings->dns_servers.empty(),
         .refuses_udp = !node.udp},
        [own, limit](DialContext context) {
            return timeout(limit, open_session(own, std::move(context)));
        },
        supplies.scope);
}

}  // namespace torvale
