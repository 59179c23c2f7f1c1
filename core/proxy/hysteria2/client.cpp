#include "proxy/hysteria2/client.h"

#include <utility>

#include "async/race.h"
#include "dial/session_slot.h"
#include "outbound/node_stack.h"
#include "proxy/hysteria2/node.h"
#include "proxy/hysteria2/protocol.h"
#include "proxy/hysteria2/session.h"
#include "quic/client.h"

namespace torvale {
namespace {

using hysteria2::ClientSession;

constexpr auto kUsualHandshakeLimit = std::chrono::seconds(10);

class Hysteria2Outbound final : public Outbound {
  public:
    Hysteria2Outbound(const NodeConfig& node, NodeStack stack, const Hysteria2Options& options,
                      TaskScope scope)
        : stack_(std::move(stack)),
          info_(node_info_of(node, stack_, true)),
          login_{options.password, options.rates.up, options.rates.down},
          transport_{.idle_timeout = std::chrono::seconds(30),
                     .keep_alive = std::chrono::seconds(10),
                     .stream_window = options.windows.stream,
                     .connection_window = options.windows.connection},
          largest_message_(options.udp_mtu ? options.udp_mtu : hysteria2::kUsualMessage),
          handshake_limit_(options.handshake_timeout.count() ? options.handshake_timeout
                                                             : kUsualHandshakeLimit),
          scope_(scope),
          session_(std::move(scope)) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        for (bool is_second = false;; is_second = true) {
            auto session = CO_TRY(co_await open_session(context));
            auto stream = co_await within(context.deadline, session->connect(to));
            if (stream || is_second || stream.error().kind == ErrorKind::TimedOut) co_return stream;
            session_.discard(session);
        }
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context, Address) override {
        const auto session = CO_TRY(co_await open_session(std::move(context)));
        co_return session->open_flow(largest_message_);
    }

    void on_network_changed() override { session_.reset(); }

  private:
    Task<Result<std::shared_ptr<ClientSession>>> open_session(DialContext context) {
        // The others wait for this session too, whatever becomes of the one that dials it.
        DialContext own = context;
        if (!own.barred_node) own.deadline.reset();
        own.trace.reset();
        return session_.acquire(std::move(context),
                                timeout(handshake_limit_, dial(this, std::move(own))));
    }

    static Task<Result<std::shared_ptr<ClientSession>>> dial(const Hysteria2Outbound* self,
                                                             DialContext context) {
        const NodeStack stack = self->stack_;  // the outbound may go meanwhile
        const auto login = self->login_;
        const auto transport = self->transport_;
        const TaskScope scope = self->scope_;
        const SocketAddress server =
            CO_TRY(co_await resolve_node_server(stack.dial, context, stack.server));
        auto way = CO_TRY(co_await open_node_detour(stack.dial, context, server));
        const auto services = context.services;
        if (!way)
            way = CO_TRY(
                services->sockets->open_udp(server.ip, stack.dial.over(services->socket_defaults)));
        auto connection = CO_TRY(co_await quic::connect(
            std::move(way), server, {stack.tls, stack.server.host_text(), transport},
            std::move(context), scope));
        co_return co_await ClientSession::log_in(std::move(connection), login, scope);
    }

    const NodeStack stack_;
    const NodeInfo info_;
    const hysteria2::ClientLogin login_;
    const quic::TransportOptions transport_;
    const size_t largest_message_;
    const Clock::duration handshake_limit_;
    const TaskScope scope_;
    SessionSlot<ClientSession> session_;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_hysteria2(const NodeConfig& node,
                                                  const NodeSupplies& supplies) {
    const auto& options = static_cast<const Hysteria2Options&>(*node.options);
    if (options.realm)
        return fail(ErrorKind::Unsupported, "this core can't look for nodes behind NAT yet");
    if (!options.obfuscation.empty())
        return fail(ErrorKind::Unsupported, "this core can't disguise its packets yet");
    NodeTls tls = options.tls;
    tls.enabled = true;
    if (!tls.alpn || tls.alpn->empty()) tls.alpn = {"h3"};
    NodeStack stack = TRY(build_stack(node, options.server, tls, supplies));
    return std::make_shared<Hysteria2Outbound>(node, std::move(stack), options, supplies.scope);
}

}  // namespace torvale
