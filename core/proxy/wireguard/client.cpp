#include "proxy/wireguard/client.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <string>
#include <utility>

#include "base/base64.h"
#include "outbound/node_stack.h"
#include "proxy/wireguard/carrier.h"
#include "proxy/wireguard/settings.h"
#include "vpn/kept_sessions.h"
#include "vpn/outbound.h"

namespace torvale {
namespace {

using wireguard::Carrier;
using wireguard::VpnSettings;

struct Node {
    std::shared_ptr<const VpnSettings> settings;
    NodeDialSettings dial;
    TaskScope scope;
    std::shared_ptr<KeptVpnSessions> sessions;  // may be null
    std::string client;                         // as the servers know it
    std::string all_settings;
};

Task<Result<std::shared_ptr<VpnSession>>> open_session(std::shared_ptr<const Node> node,
                                                       DialContext context) {
    CO_TRY(context.enter(node->dial.name));  // else it dials itself
    const bool is_shared = node->sessions && !context.barred_node;
    if (const auto session =
            is_shared ? node->sessions->find(node->client, node->all_settings) : nullptr) {
        static_cast<Carrier&>(*session->carrier()).serve(std::move(context));
        co_return session;
    }
    if (is_shared) node->sessions->end(node->client);
    const VpnSettings& settings = *node->settings;
    auto carrier = CO_TRY(co_await Carrier::open(node->settings, node->dial, std::move(context)));
    const bool has_detour = carrier->has_detour();
    const auto session = std::make_shared<VpnSession>(
        VpnSession::Settings{{.addresses = settings.addresses, .mtu = settings.mtu},
                             settings.congestion,
                             settings.dns_servers,
                             has_detour},
        std::move(carrier), node->scope);
    if (is_shared) node->sessions->keep(node->client, node->all_settings, session);
    co_return session;
}

std::string client_of(const VpnSettings& settings, const WireGuardOptions& options) {
    std::string client = to_base64(settings.key.public_key());
    for (const WireGuardPeer& peer : options.peers)
        client += fmt::format(" {}@{}:{}", peer.public_key, peer.server.server, peer.server.port);
    return client;
}

std::string all_settings_of(const NodeConfig& node, const WireGuardOptions& options) {
    std::string text = fmt::format(
        "{} {} {} {} {} {} {} {} {} {}", node.interface_name, node.dialer_proxy, node.routing_mark,
        int(node.ip_version), options.ip, options.ipv6, options.stack_congestion_controller,
        options.mtu, options.persistent_keepalive, options.refresh_interval.count());
    for (const WireGuardPeer& peer : options.peers)
        text += fmt::format(" {} {} {}", peer.pre_shared_key, peer.reserved, peer.allowed_ips);
    for (const PlainDnsServer& server : options.dns.value_or(std::vector<PlainDnsServer>()))
        text += fmt::format(" {}/{}", server.address.text(), int(server.network));
    if (const auto& amnezia = options.amnezia)
        text += fmt::format(" {} {} {} {} {} {} {} {} {} {} {}", amnezia->version, amnezia->jc,
                            amnezia->jmin, amnezia->jmax, amnezia->s, amnezia->h, amnezia->i,
                            amnezia->j, amnezia->itime, amnezia->header_protection_key,
                            amnezia->random_trailers);
    return text;
}

}  // namespace

Result<std::shared_ptr<Outbound>> build_wireguard(const NodeConfig& node,
                                                  const NodeSupplies& supplies) {
    const auto& options = static_cast<const WireGuardOptions&>(*node.options);
    const auto settings =
        std::make_shared<const VpnSettings>(TRY(wireguard::read_settings(options)));
    const auto own = std::make_shared<const Node>(
        settings, dial_settings_of(node), supplies.scope, supplies.vpn_sessions,
        client_of(*settings, options), all_settings_of(node, options));
    return make_vpn_outbound(
        {.info = vpn_node_info(node, own->dial, settings->peers[0].server),
         .has_detour = !own->dial.dialer_proxy.empty(),
         .resolves_inside = !settings->dns_servers.empty(),
         .follows_network = own->dial.dialer_proxy.empty()},
        [own](DialContext context) { return open_session(own, std::move(context)); },
        supplies.scope);
}

}  // namespace torvale
