#include "proxy/masque/relay.h"

#include <utility>

#include "async/race.h"
#include "base/number.h"
#include "dial/address_dial.h"
#include "dial/refusal.h"
#include "dial/session_slot.h"
#include "http/status.h"
#include "vpn/resolver.h"
#include "vpn/session_stream.h"

namespace torvale::masque {
namespace {

using ClientPtr = std::shared_ptr<http::Http3Client>;

// A server that wants a login is at fault itself; else it is the destination that it refuses.
Result<> check_relay_answer(uint16_t status) {
    if (status >= 200 && status < 300) return {};
    const auto refused = check_answer(status);
    if (status == 401 || status == 407) return refused;
    return fail(refuse_dial(DialRefusal::Reason::TargetRefused, refused.error().text()));
}

Task<Result<std::unique_ptr<Stream>>> connect(ClientPtr client, SocketAddress to) {
    http::Headers head;
    head.add(":method", "CONNECT");
    head.add(":authority", to.text());
    head.add("accept-encoding", "gzip");
    head.add("user-agent", "quic-go HTTP/3");
    auto request = co_await client->request(std::move(head));
    if (!request) co_return fail(std::move(request).error());
    const http::Headers answer = CO_TRY(co_await request->stream->receive_fields());
    CO_TRY(check_relay_answer(
        parse_number<uint16_t>(answer.find(":status").value_or("")).value_or(0)));
    co_return std::make_unique<SessionStream>(std::move(request->stream), std::move(client));
}

class Relay final : public Outbound, public std::enable_shared_from_this<Relay> {
  public:
    Relay(std::shared_ptr<const Node> node, NodeInfo info)
        : node_(std::move(node)), info_(std::move(info)), session_(node_->scope, node_, dial) {}

    const NodeInfo& node_info() const override { return info_; }
    bool supports_udp(const Address&) const override { return false; }
    bool dials_addresses() const override { return true; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        const ClientPtr client = CO_TRY(co_await session_.acquire(context));
        const auto deadline = context.deadline;
        if (const SocketAddress* address = to.socket())
            co_return co_await within(deadline, connect(client, *address));
        co_return co_await within(deadline, connect_to_name(client, std::move(context), to));
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext, Address) override {
        return fail(refuse_dial(DialRefusal::Reason::UdpUnsupported, *info_.name));
    }

    void on_network_changed() override { session_.reset(); }

  private:
    // Names are looked up at the node's own servers, over connections through it.
    struct Inside final : dns::ServerDialer {
        explicit Inside(std::weak_ptr<http::Http3Client> client) : client(std::move(client)) {}

        Task<Result<std::unique_ptr<Stream>>> dial_tcp(Address server, Asker) override {
            const ClientPtr known = client.lock();
            if (!known) co_return fail(ErrorKind::NotConnected);
            co_return co_await connect(known, *server.socket());
        }
        Task<Result<std::unique_ptr<PacketSession>>> open_udp(SocketAddress, Asker) override {
            return fail(ErrorKind::Unsupported);
        }
        Task<Result<std::vector<SocketAddress>>> addresses_of(Address server, Asker) override {
            co_return std::vector{*server.socket()};
        }

        const std::weak_ptr<http::Http3Client> client;
    };

    Task<Result<std::unique_ptr<Stream>>> connect_to_name(ClientPtr client, DialContext context,
                                                          Address to) {
        if (!node_->settings->dns_servers.empty()) {
            if (resolver_client_.lock() != client) {
                resolver_client_ = client;
                resolver_ = make_inside_resolver(std::make_shared<Inside>(client),
                                                 node_->settings->dns_servers, node_->scope);
            }
            context = resolving_by(resolver_, std::move(context));
        }
        DialPlan plan = CO_TRY(co_await plan_target(context, info_.ip_version, to));
        co_return co_await dial_addresses<std::unique_ptr<Stream>>(
            std::move(plan), to.port(), info_.ip_version, context.services->race_addresses,
            [&client](SocketAddress address) { return connect(client, address); });
    }

    static Task<Result<ClientPtr>> dial(std::shared_ptr<const Node> node, DialContext context) {
        constexpr auto kUsualLimit = std::chrono::seconds(10);
        const auto limit = node->settings->handshake_limit;
        return timeout(limit.count() ? limit : kUsualLimit,
                       connect_http3(std::move(node), std::move(context), false));
    }

    const std::shared_ptr<const Node> node_;
    const NodeInfo info_;
    SessionSlot<http::Http3Client> session_;
    std::weak_ptr<http::Http3Client> resolver_client_;
    std::shared_ptr<HostResolver> resolver_;
};

}  // namespace

std::shared_ptr<Outbound> make_relay(std::shared_ptr<const Node> node, NodeInfo info) {
    return std::make_shared<Relay>(std::move(node), std::move(info));
}

}  // namespace torvale::masque
