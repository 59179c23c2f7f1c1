#include "inbound/listener_plan.h"

#include <fmt/format.h>

#include <string>
#include <utility>

#include "base/host_port.h"
#include "base/text.h"
#include "inbound/datagram_port.h"
#include "inbound/direct_port.h"
#include "inbound/proxy_port.h"
#include "log/log.h"
#include "proxy/catalogue/plain_listeners.h"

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

constexpr std::string_view kRedirected = "redir", kTransparent = "tproxy";

// Redirecting loses where a datagram was to go, so they come as to a transparent port.
bool takes_any_datagram(std::string_view type) {
    return type == kRedirected || type == kTransparent;
}

class Planner {
  public:
    Planner(std::shared_ptr<const Slot<AccessPolicy>> access, std::shared_ptr<TlsConnector> tls)
        : access_(std::move(access)), tls_(std::move(tls)) {}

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
            plan.listeners.push_back({.id = {origin},
                                      .text = text,
                                      .addresses = {{*ip, *number}},
                                      .any_address = type == kTransparent,
                                      .any_datagram = takes_any_datagram(type),
                                      .inbound = {.name = name},
                                      .datagram_name = datagram_name,
                                      .server = *build(type, nullptr)});
        }
    }

    void plan_entry(const ListenerConfig& entry) {
        const ListenerId id{.name = entry.name};
        const std::string text = entry.type + " " + entry.name;
        auto server = build(entry.type, entry.options.get());
        if (server && entry.listen.empty())
            server = fail(ErrorKind::InvalidInput, "no port to listen on");
        if (!server) {
            log_warning("listener {} is not started: {}", entry.name, server.error().text());
            plan.faults.push_back({id, text, {}, server.error()});
            return;
        }
        plan.listeners.push_back({.id = id,
                                  .text = text,
                                  .addresses = listen_addresses(entry.listen),
                                  .any_address = entry.type == kTransparent,
                                  .any_datagram = takes_any_datagram(entry.type),
                                  .inbound = {.name = entry.name,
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
             .inbound = {.name = text, .special_proxy = tunnel.proxy},
             .server = forward(tunnel.target, tunnel.tcp, tunnel.udp)});
    }

    ListenerPlan plan;

  private:
    static InboundServer forward(const Address& target, bool tcp, bool udp) {
        return {InboundKind::Tunnel, tcp ? forwarded_port(target) : nullptr,
                udp ? forwarded_datagrams(target) : nullptr};
    }

    // `options` are null for a port of the general settings.
    Result<InboundServer> build(std::string_view type, const ListenerOptions* options) const {
        const bool http = type == "http" || type == "mixed";
        const bool socks = type == "socks" || type == "mixed";
        if (http || socks) {
            const auto* own = static_cast<const ProxyPortOptions*>(options);
            std::optional<UserTable> users;
            if (own && own->users) users = user_table(*own->users);
            const bool datagrams = socks && (!own || own->udp.value_or(true));
            return InboundServer{socks ? InboundKind::Socks5 : InboundKind::Http,
                                 std::make_shared<ProxyPort>(http, socks, std::move(users), access_,
                                                             tls_, datagrams)};
        }
        if (type == kRedirected || type == kTransparent) {
            const auto* own = static_cast<const TransparentPortOptions*>(options);
            const auto datagrams = !own || own->udp ? transparent_datagrams() : nullptr;
            if (type == kRedirected)
                return InboundServer{InboundKind::Redir, redirected_port(), datagrams};
            return InboundServer{InboundKind::TProxy, transparent_port(), datagrams};
        }
        if (type == "tunnel") {
            const auto& fixed = static_cast<const FixedTargetOptions&>(*options);
            const auto target = parse_host_port(fixed.target);
            if (!target) return fail(ErrorKind::InvalidInput, "invalid target " + fixed.target);
            return forward(Address::from_host_port(target->host, target->port), fixed.tcp,
                           fixed.udp);
        }
        return fail(ErrorKind::Unsupported, fmt::format("this core has no server for {}", type));
    }

    const std::shared_ptr<const Slot<AccessPolicy>> access_;
    const std::shared_ptr<TlsConnector> tls_;
};

}  // namespace

ListenerPlan plan_listeners(const GeneralSettings& settings, const ProfileListeners& listeners,
                            std::shared_ptr<const Slot<AccessPolicy>> access,
                            std::shared_ptr<TlsConnector> tls) {
    Planner planner(std::move(access), std::move(tls));
    planner.plan_ports(settings);
    for (const ListenerConfig& entry : listeners.listeners)
        planner.plan_entry(entry);
    for (const TunnelConfig& tunnel : listeners.tunnels)
        planner.plan_tunnel(tunnel);
    return std::move(planner.plan);
}

}  // namespace torvale
