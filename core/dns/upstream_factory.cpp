#include "dns/upstream_factory.h"

#include <fmt/format.h>

#include <utility>

#include "dns/https_upstream.h"
#include "dns/local_servers.h"
#include "dns/plain_upstream.h"
#include "dns/quic_upstream.h"
#include "dns/tls_upstream.h"
#include "dns/upstream_options.h"
#include "dns/upstream_text.h"

namespace torvale::dns {
namespace {

using Kind = DnsUpstream::Kind;
using Way = UpstreamDialer::Way;

// Has the same answer to every question.
class FixedUpstream final : public Upstream {
  public:
    explicit FixedUpstream(std::string word)
        : word_(std::move(word)), code_(Code(parse_response_code(word_).value())) {}

    Task<Result<Message>> exchange(Message query, Asker) override {
        query.is_response = true;
        query.code = code_;
        return query;
    }
    std::string name() const override { return "rcode://" + word_; }
    bool is_exclusive() const override { return true; }

  private:
    const std::string word_;
    const Code code_;
};

std::string parameter(const DnsUpstream& server, std::string_view name) {
    for (const auto& [key, value] : server.parameters)
        if (key == name) return value;
    return "";
}

std::pair<Way, std::string> way_to(const DnsUpstream& server, bool by_rules) {
    const std::string route = server.outbound.value_or("");
    if (route == "RULES" || (route.empty() && by_rules)) return {Way::Rules, ""};
    return {route.empty() ? Way::Direct : Way::Named, route};
}

}  // namespace

Result<std::shared_ptr<TlsConnector>> UpstreamFactory::connector_for(
    const DnsUpstream& server, std::vector<std::string> alpn) const {
    if (!tls_) return fail(ErrorKind::Unsupported, "there is no TLS here");
    auto connector = tls_->get({.name_cert_verify = parameter(server, "name-cert-verify"),
                                .skip_cert_verify = parameter(server, "skip-cert-verify") == "true",
                                .alpn = std::move(alpn)});
    const std::string_view scheme = server.kind == Kind::Tls    ? "tls"
                                    : server.kind == Kind::Quic ? "quic"
                                                                : "https";
    if (!connector)
        return fail(connector.error().while_doing(fmt::format(
            "{}://{}", scheme, Address::from_host_port(server.host, server.port).text())));
    return connector;
}

Result<std::shared_ptr<Upstream>> UpstreamFactory::make(
    const DnsUpstream& server, std::shared_ptr<UpstreamDialer> dialer) const {
    const Address address = Address::from_host_port(server.host, server.port);
    const http::Url url{.tls = server.kind == Kind::Https,
                        .host = server.host,
                        .port = server.port,
                        .path = server.path};
    switch (server.kind) {
        case Kind::Udp:
        case Kind::Tcp:
            return std::make_shared<PlainUpstream>(
                address, server.kind == Kind::Udp ? Network::Udp : Network::Tcp, std::move(dialer));
        case Kind::System:
        case Kind::Dhcp:
            return system_;
        case Kind::ResponseCode:
            return std::make_shared<FixedUpstream>(server.host);
        case Kind::Tls:
            return std::make_shared<TlsUpstream>(address, TRY(connector_for(server, {})),
                                                 std::move(dialer),
                                                 parameter(server, "disable-reuse") != "true");
        case Kind::Https: {
            const bool only_http3 = parameter(server, "h3") == "true";
            std::shared_ptr<Upstream> http2, http3;
            if (only_http3 || tries_http3_)
                http3 = std::make_shared<Http3Upstream>(url, TRY(connector_for(server, {"h3"})),
                                                        dialer, scope_);
            if (only_http3) return http3;
            http2 = std::make_shared<HttpsUpstream>(
                url, TRY(connector_for(server, {"h2", "http/1.1"})), std::move(dialer), scope_);
            return http3 ? with_fallback(std::move(http3), std::move(http2)) : http2;
        }
        case Kind::Http:
            return std::make_shared<HttpsUpstream>(url, nullptr, std::move(dialer), scope_);
        case Kind::Quic:
            return std::make_shared<BareQuicUpstream>(address, TRY(connector_for(server, {"doq"})),
                                                      std::move(dialer), scope_);
    }
    std::unreachable();
}

Result<UpstreamGroup> UpstreamFactory::make_group(const std::vector<DnsUpstream>& servers,
                                                  bool by_rules) {
    UpstreamGroup group;
    for (const DnsUpstream& server : servers) {
        const auto [way, route] = way_to(server, by_rules);
        DnsUpstream bare = server;
        bare.outbound = route;
        std::erase_if(bare.parameters, [](const auto& p) { return is_option(p.first); });
        const std::string key =
            fmt::format("{}{}{}", resolver_ != nullptr, int(way), bare.server_key());
        auto& upstream = made_[key];
        if (!upstream) {
            upstream = TRY(make(
                server, std::make_shared<UpstreamDialer>(environment_, way, route, resolver_)));
            if (const auto ip = IpAddress::parse(server.host); ip && way == Way::Direct)
                upstream = with_local_server(std::move(upstream), *ip, environment_);
        }
        group.push_back(with_options(upstream, server));
    }
    return group;
}

UpstreamGroup UpstreamFactory::all() const {
    UpstreamGroup all;
    for (const auto& [key, upstream] : made_)
        all.push_back(upstream);
    return all;
}

}  // namespace torvale::dns
