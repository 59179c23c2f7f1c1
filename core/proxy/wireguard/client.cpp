#include "proxy/wireguard/client.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <string>
#include <utility>

#include "base/base64.h"
#include "outbound/node_stack.h"
#include "proxy/wireguard/carrier.h"
#include "proxy/wireguard/settings.h"
#include "tunnel_node/kept_tunnels.h"
#include "tunnel_node/tunnel_outbound.h"

namespace torvale {
namespace {

using wireguard::Carrier;
using wireguard::TunnelSettings;

struct Node {
    std::shared_ptr<const TunnelSettings> settings;
    NodeDialSettings dial;
    TaskScope scope;
    std::shared_ptr<KeptTunnels> tunnels;  // may be null
    std::string client;                    // as the servers know it
    std::string all_settings;
};

Task<Result<std::shared_ptr<TunnelSession>>> open_tunnel(std::shared_ptr<const Node> node,
                                                         DialContext context) {
    CO_TRY(context.enter(node->dial.name));  // else it dials itself
    const bool is_shared = node->tunnels && !context.barred_node;
    if (const auto session =
            is_shared ? node->tunnels->find(node->client, node->all_settings) : nullptr) {
        static_cast<Carrier&>(*session->carrier()).serve(std::move(context));
        co_return session;
    }
    const TunnelSettings& settings = *node->settings;
    auto carrier = CO_TRY(co_await Carrier::open(node->settings, node->dial, std::move(context)));
    const bool has_detour = carrier->has_detour();
    const auto session = std::make_shared<TunnelSession>(
        TunnelSession::Settings{{.addresses = settings.addresses, .mtu = settings.mtu},
                                settings.congestion,
                                settings.dns_servers,
                                has_detour},
        std::move(carrier), node->scope);
    if (is_shared) node->tunnels->keep(node->client, node->all_settings, session);
    co_return session;
}

std::string client_of(const TunnelSettings& settings, const WireGuardOptions& options) {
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
        std::make_shared<const TunnelSettings>(TRY(wireguard::read_settings(options)));
    const auto own = std::make_shared<const Node>(settings, dial_settings_of(node), supplies.scope,
                                                  supplies.tunnels, client_of(*settings, options),
                                                  all_settings_of(node, options));
    return make_tunnel_outbound(
        {.info = tunnel_node_info(node, own->dial, settings->peers[0].server),
         .has_detour = !own->dial.dialer_proxy.empty(),
         .resolves_inside = !settings->dns_servers.empty(),
         .follows_network = own->dial.dialer_proxy.empty()},
        [own](DialContext context) { return open_tunnel(own, std::move(context)); },
        supplies.scope);
}

}  // namespace torvale
