#include "proxy/hysteria/client.h"

#include <utility>

#include "async/race.h"
#include "base/base64.h"
#include "net/answered_stream.h"
#include "options/bandwidth.h"
#include "outbound/node_stack.h"
#include "outbound/quic_session.h"
#include "proxy/hysteria/node.h"
#include "proxy/hysteria/session.h"
#include "quic/controllers.h"

namespace torvale {
namespace {

using namespace hysteria;

constexpr auto kHandshakeLimit = std::chrono::seconds(15);

class HysteriaOutbound final : public Outbound {
  public:
    HysteriaOutbound(NodeInfo info, QuicSession<ClientSession>::Way way, bool waits_for_answer)
        : info_(std::move(info)),
          waits_for_answer_(waits_for_answer),
          session_(std::make_shared<const QuicSession<ClientSession>::Way>(std::move(way))) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        Buffer request = CO_TRY(connect_request(to));
        const auto deadline = context.deadline;
        auto [session, stream] = CO_TRY(co_await open_stream(std::move(context)));
        const auto read = [](Bytes answer) { return read_answer(answer, nullptr); };
        auto answered = std::make_unique<AnsweredStream>(read, std::move(stream),
                                                         AnsweredStream::Tells::Outcome);
        CO_TRY(co_await answered->write_buffer(std::move(request)));
        if (waits_for_answer_) CO_TRY(co_await within(deadline, answered->wait_for_answer()));
        co_return answered;
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context, Address) override {
        const auto deadline = context.deadline;
        auto [session, stream] = CO_TRY(co_await open_stream(std::move(context)));
        co_return co_await within(deadline, session->open_flow(std::move(stream)));
    }

    void on_network_changed() override { session_.reset(); }

  private:
    using Opened = std::pair<std::shared_ptr<ClientSession>, std::unique_ptr<Stream>>;

    Task<Result<Opened>> open_stream(DialContext context) {
        return session_.use<Opened>(std::move(context), open_on);
    }
    static Task<Result<Opened>> open_on(std::shared_ptr<ClientSession> session) {
        auto stream = CO_TRY(co_await session->connection().open());
        co_return Opened{std::move(session), std::move(stream)};
    }

    const NodeInfo info_;
    const bool waits_for_answer_;
    QuicSession<ClientSession> session_;
};

Result<uint64_t> read_rate(const std::string& text, uint32_t speed, const char* complaint) {
    const uint64_t rate = parse_bandwidth(text);
    if (rate == 0) return fail(ErrorKind::InvalidInput, complaint + text);
    return speed ? speed * uint64_t{125'000} : rate;
}

Result<quic::DisguiseOptions> read_disguise(const HysteriaOptions& options) {
    using Kind = quic::DisguiseOptions::Kind;
    const std::string& protocol = options.protocol;
    if (protocol == "wechat-video")
        return quic::DisguiseOptions{Kind::WechatVideo, options.obfuscation};
    if (protocol == "faketcp")
        return fail(ErrorKind::Unsupported,
                    "hysteria protocol faketcp needs raw sockets and is not implemented");
    if (!protocol.empty() && protocol != "udp")
        return fail(ErrorKind::InvalidInput, "unsupported protocol: " + protocol);
    if (options.obfuscation.empty()) return quic::DisguiseOptions{};
    return quic::DisguiseOptions{Kind::SaltedSha256, options.obfuscation};
}

}  // namespace

Result<std::shared_ptr<Outbound>> build_hysteria(const NodeConfig& node,
                                                 const NodeSupplies& supplies) {
    const auto& options = static_cast<const HysteriaOptions&>(*node.options);
    Login login{
        .up = TRY(read_rate(options.up, options.up_speed, "invaild upload speed: ")),
        .down = TRY(read_rate(options.down, options.down_speed, "invaild download speed: "))};
    if (!options.auth.empty()) {
        auto proof = from_base64(options.auth);
        if (!proof) return fail(proof.error().while_doing("hysteria auth"));
        login.proof = std::move(*proof);
    } else {
        const Bytes text = as_bytes(options.auth_text);
        login.proof.assign(text.begin(), text.end());
    }
    quic::DisguiseOptions disguise = TRY(read_disguise(options));
    quic::HopOptions hops;
    if (disguise.kind != quic::DisguiseOptions::Kind::WechatVideo) {
        hops.ports = TRY(quic::PortList::parse(options.ports));
        hops.interval = hops.longest_interval =
            options.hop_interval.count() ? options.hop_interval : std::chrono::seconds(10);
    }
    Endpoint server = options.server;
    if (server.port == 0 && !hops.ports.empty()) server.port = hops.ports.first();
    if (server.port == 0) return fail(ErrorKind::InvalidInput, "invalid port");

    NodeTls tls = options.tls;
    if (!tls.alpn || tls.alpn->empty()) tls.alpn = {"hysteria"};
    const NodeStack stack = TRY(build_stack(node, server, tls, supplies));
    const uint64_t connection_window =
        options.connection_window ? options.connection_window : 64 << 20;
    const uint64_t stream_window = !options.connection_window ? 15 << 20
                                   : options.stream_window    ? options.stream_window
                                                              : 6 << 20;
    QuicSession<ClientSession>::Way way{
        .node = {.dial = stack.server.dial,
                 .server = stack.server.address,
                 .tls = stack.server.tls,
                 .transport = {.keep_alive = std::chrono::seconds(10),
                               .stream_window = stream_window,
                               .connection_window = connection_window,
                               .send_window =
                                   quic::scaled_send_window(stream_window, connection_window),
                               .largest_datagram = 1200,
                               .probes_mtu = options.mtu_discovery},
                 .disguise = std::move(disguise),
                 .hops = std::move(hops)},
        .limit = kHandshakeLimit,
        .log_in =
            [login](std::shared_ptr<quic::Connection> connection, TaskScope scope) {
                return ClientSession::log_in(std::move(connection), login, std::move(scope));
            },
        .scope = supplies.scope};
    return std::make_shared<HysteriaOutbound>(node_info_of(node, stack, true), std::move(way),
                                              !options.fast_open);
}

}  // namespace torvale
