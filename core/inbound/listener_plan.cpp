#include "inbound/listener_plan.h"

#include <fmt/format.h>

#include <string>
#include <utility>

#include "base/text.h"
#include "log/log.h"
#include "proxy/catalogue/kinds.h"
#include "proxy/plain/listeners.h"

namespace torvale {
namespace {

using Origin = ListenerId::Origin;

// Absent: all addresses.
Result<std::optional<IpAddress>> bind_address(const GeneralSettings& settings) {
    const std::string_view text = trim(settings.bind_address);
    if (!settings.allow_lan || text == "localhost") return IpAddress::parse("127.0.0.1");
    if (text.empty() || text == "*") return std::nullopt;
    const auto ip = IpAddress::parse(trim(text, "[]"));
    if (!ip) return fail(ErrorKind::InvalidInput, "invalid network address: " + std::string(text));
    return ip;
}

// Those of an entry of the profile, where "0.0.0.0" and "::" alike mean all addresses.
ListenAddress listen_address(std::optional<IpAddress> ip, uint16_t port) {
    if (ip && ip->is_unspecified()) ip = {};
    return {ip, port};
}

std::vector<ListenAddress> listen_addresses(const std::vector<ListenPorts>& ranges) {
    std::vector<ListenAddress> addresses;
    for (const auto& [ip, first, last] : ranges)
        for (uint32_t port = first; port <= last; ++port)
            addresses.push_back(listen_address(ip, uint16_t(port)));
    return addresses;
}

class Planner {
  public:
    explicit Planner(ServerSupplies supplies) : supplies_(std::move(supplies)) {}

    void plan_ports(const GeneralSettings& settings) {
        struct Port {
            Origin origin;
            std::optional<uint16_t> number;
            const char* text;
            const char* name;
            const char* datagram_name;
            std::string_view type;
        };
        const Port ports[] = {
            {Origin::Mixed, settings.mixed_port, "Mixed(http+socks)", "DEFAULT-MIXED",
             "DEFAULT-SOCKS", "mixed"},
            {Origin::Http, settings.http_port, "HTTP", "DEFAULT-HTTP", "DEFAULT-HTTP", "http"},
            {Origin::Socks, settings.socks_port, "SOCKS", "DEFAULT-SOCKS", "DEFAULT-SOCKS",
             "socks"},
            {Origin::Redir, settings.redir_port, "Redirect", "DEFAULT-REDIR", "DEFAULT-TPROXY",
             "redir"},
            {Origin::TProxy, settings.tproxy_port, "TProxy", "DEFAULT-TPROXY", "DEFAULT-TPROXY",
             "tproxy"},
        };
        const auto ip = bind_address(settings);
        for (const auto& [origin, number, text, name, datagram_name, type] : ports) {
            if (!number) continue;
            if (!ip) {
                plan.faults.push_back({{origin}, text, settings.bind_address, ip.error()});
                continue;
            }
            const ListenerKind& kind = find_listener_kind(type)->listener;
            plan.listeners.push_back({.id = {origin},
                                      .text = text,
                                      .addresses = {{*ip, *number}},
                                      .inbound = {.kind = kind.inbound, .name = name},
                                      .datagram_name = datagram_name,
                                      .server = *kind.build(nullptr, supplies_)});
        }
    }

    void plan_entry(const ListenerConfig& entry) {
        const ListenerId id{.name = entry.name};
        const std::string text = entry.type + " " + entry.name;
        const ListenerKind& kind = find_listener_kind(entry.type)->listener;
        auto server = build(kind, entry);
        if (server && entry.listen.empty())
            server = fail(ErrorKind::InvalidInput, "no port to listen on");
        if (!server) {
            log_warning("listener {} is not started: {}", entry.name, server.error().text());
            const auto addresses = listen_addresses(entry.listen);
            plan.faults.push_back(
                {id, text, addresses.empty() ? "" : addresses[0].text(), server.error()});
            return;
        }
        plan.listeners.push_back({.id = id,
                                  .text = text,
                                  .addresses = listen_addresses(entry.listen),
                                  .inbound = {.kind = kind.inbound,
                                              .name = entry.name,
                                              .special_proxy = entry.special_proxy,
                                              .special_rules = entry.special_rules},
                                  .server = std::move(*server)});
    }

    void plan_tunnel(const TunnelConfig& tunnel) {
        const char* networks[] = {"none", "tcp", "udp", "tcp/udp"};
        const std::string text = fmt::format(
            "Tunnel {},{},{}{}{}", networks[tunnel.tcp + 2 * tunnel.udp], tunnel.listen.text(),
            tunnel.target.text(), tunnel.proxy.empty() ? "" : ",", tunnel.proxy);
        plan.listeners.push_back(
            {.id = {.name = text},
             .text = text,
             .addresses = {listen_address(tunnel.listen.ip, tunnel.listen.port)},
             .inbound = {.kind = InboundKind::Tunnel, .name = text, .special_proxy = tunnel.proxy},
             .server = forward_to(tunnel.target, tunnel.tcp, tunnel.udp)});
    }

    ListenerPlan plan;

  private:
    Result<InboundServer> build(const ListenerKind& kind, const ListenerConfig& entry) const {
        if (!kind.build)
            return fail(ErrorKind::Unsupported, "this core has no server for " + entry.type);
        ServerSupplies supplies = supplies_;
        supplies.listener = entry.name;
        return kind.build(entry.options.get(), supplies);
    }

    const ServerSupplies supplies_;
};

}  // namespace

ListenerPlan plan_listeners(const GeneralSettings& settings, const ProfileListeners& listeners,
                            ServerSupplies supplies) {
    Planner planner(std::move(supplies));
    planner.plan_ports(settings);
    for (const ListenerConfig& entry : listeners.listeners)
        planner.plan_entry(entry);
    for (const TunnelConfig& tunnel : listeners.tunnels)
        planner.plan_tunnel(tunnel);
    return std::move(planner.plan);
}

}  // namespace torvale
