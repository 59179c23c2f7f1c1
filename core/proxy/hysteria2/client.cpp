#include "proxy/hysteria2/client.h"

#include <algorithm>
#include <utility>

#include "base/number.h"
#include "base/text.h"
#include "log/log.h"
#include "outbound/node_stack.h"
#include "outbound/quic_session.h"
#include "proxy/hysteria2/node.h"
#include "proxy/hysteria2/protocol.h"
#include "proxy/hysteria2/session.h"
#include "quic/controllers.h"
#include "realm/dial.h"

namespace torvale {
namespace {

using hysteria2::ClientSession;

constexpr auto kUsualHandshakeLimit = std::chrono::seconds(10);

class Hysteria2Outbound final : public Outbound {
  public:
    Hysteria2Outbound(NodeInfo info, QuicSession<ClientSession>::Way way, size_t largest_message)
        : info_(std::move(info)),
          largest_message_(largest_message),
          session_(std::make_shared<const QuicSession<ClientSession>::Way>(std::move(way))) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        return session_.use<std::unique_ptr<Stream>>(
            std::move(context), [to = std::move(to)](std::shared_ptr<ClientSession> session) {
                return session->connect(to);
            });
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context, Address) override {
        const auto session = CO_TRY(co_await session_.open(std::move(context)));
        co_return session->open_flow(largest_message_);
    }

    void on_network_changed() override { session_.reset(); }

  private:
    const NodeInfo info_;
    const size_t largest_message_;
    QuicSession<ClientSession> session_;
};

Result<quic::HopOptions> read_hops(const Hysteria2Options& options) {
    constexpr uint32_t kUsual = 30;
    constexpr uint32_t kLeast = 5;
    const std::string_view text = options.realm ? "" : trim(options.hop_interval);
    const size_t dash = text.find('-');
    const auto one = parse_written_number<uint32_t>(trim(text.substr(0, dash)));
    const auto other =
        dash == text.npos ? one : parse_written_number<uint32_t>(trim(text.substr(dash + 1)));
    if (!text.empty() && (!one || !other))
        return fail(ErrorKind::InvalidInput, "invalid hop-interval: " + std::string(text));
    uint32_t least = text.empty() ? kUsual : std::min(*one, *other);
    if (least == 0) least = kUsual;
    least = std::max(least, kLeast);
    const uint32_t most = text.empty() ? least : std::max({*one, *other, least});
    return quic::HopOptions{TRY(quic::PortList::parse(options.ports)), std::chrono::seconds(least),
                            std::chrono::seconds(most)};
}

Result<quic::DisguiseOptions> read_disguise(const Hysteria2Options& options) {
    using Kind = quic::DisguiseOptions::Kind;
    if (options.obfuscation.empty()) return quic::DisguiseOptions{};
    if (options.obfuscation_password.empty())
        return fail(ErrorKind::InvalidInput, "missing obfs password");
    if (options.obfuscation != "salamander" && options.obfuscation != "gecko")
        return fail(ErrorKind::InvalidInput, "unknown obfs type: " + options.obfuscation);
    const quic::DisguiseOptions disguise{
        options.obfuscation == "gecko" ? Kind::Gecko : Kind::Salamander,
        options.obfuscation_password, options.min_packet_size, options.max_packet_size};
    TRY(quic::make_disguise(disguise));
    return disguise;
}

Task<Result<quic::FoundServer>> find_server(std::shared_ptr<const realm::HiddenServer> server,
                                            DialContext context) {
    auto path = co_await realm::meet(server, std::move(context));
    if (!path) {
        // It takes longer to find out than those wait who need it.
        log_warning("[Hysteria2] {}: {}", *server->dial.name, path.error().text());
        co_return fail(path.error());
    }
    co_return quic::FoundServer{std::move(path->session), path->peer};
}

// A server behind a NAT, which the realm's server knows how to reach.
Result<quic::FindServer> find_over_realm(const HysteriaRealm& options, const NodeConfig& node,
                                         const NodeSupplies& supplies) {
    if (!node.dialer_proxy.empty())
        return fail(ErrorKind::Unsupported,
                    "hysteria2 realm-opts cannot be combined with dialer-proxy");
    const auto server = std::make_shared<const realm::HiddenServer>(
        dial_settings_of(node), TRY(build_control_server(options, supplies.tls.get())),
        options.token, options.id, options.stun_servers);
    return [server](DialContext context) { return find_server(server, std::move(context)); };
}

}  // namespace

Result<std::shared_ptr<Outbound>> build_hysteria2(const NodeConfig& node,
                                                  const NodeSupplies& supplies) {
    const auto& options = static_cast<const Hysteria2Options&>(*node.options);
    quic::HopOptions hops = TRY(read_hops(options));
    quic::FindServer find;
    if (options.realm) {
        if (!hops.ports.empty())
            return fail(ErrorKind::InvalidInput, "realm and port hopping are mutually exclusive");
        find = TRY(find_over_realm(*options.realm, node, supplies));
    }
    quic::DisguiseOptions disguise = TRY(read_disguise(options));
    NodeTls tls = options.tls;
    tls.enabled = true;
    if (!tls.alpn || tls.alpn->empty()) tls.alpn = {"h3"};
    Endpoint server = options.server;
    if (server.port == 0 && !hops.ports.empty()) server.port = hops.ports.first();
    const NodeStack stack = TRY(build_stack(node, server, tls, supplies));
    const HysteriaWindows& windows = options.windows;
    quic::NodeOptions quic{
        .dial = stack.server.dial,
        .server = stack.server.address,
        .find = std::move(find),
        .tls = stack.server.tls,
        .transport = {.keep_alive = std::chrono::seconds(10),
                      .stream_window = windows.stream,
                      .connection_window = windows.connection,
                      .send_window = quic::scaled_send_window(windows.stream, windows.connection),
                      .controller = quic::make_bbr(options.bbr_profile, options.congestion_window)},
        .disguise = std::move(disguise),
        .hops = std::move(hops)};
    const hysteria2::ClientLogin login{options.password, options.rates.up, options.rates.down};
    NodeInfo info = node_info_of(node, stack, true);
    if (options.realm) info.server = options.realm->id;
    Clock::duration limit =
        options.handshake_timeout.count() ? options.handshake_timeout : kUsualHandshakeLimit;
    if (options.realm) limit += realm::kLongestMeeting;
    return std::make_shared<Hysteria2Outbound>(
        std::move(info),
        QuicSession<ClientSession>::Way{
            .node = std::move(quic),
            .limit = limit,
            .log_in =
                [login](std::shared_ptr<quic::Connection> connection, TaskScope scope) {
                    return ClientSession::log_in(std::move(connection), login, std::move(scope));
                },
            .scope = supplies.scope},
        options.udp_mtu ? options.udp_mtu : hysteria2::kUsualMessage);
}

}  // namespace torvale
