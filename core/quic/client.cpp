#include "quic/client.h"

#include <utility>

#include "async/race.h"
#include "dial/address_dial.h"
#include "quic/driver.h"

namespace torvale::quic {

namespace {

constexpr auto kHandshakeLimit = std::chrono::seconds(5);

// Without this, everything would go on into a connection that the server has lost, until that times
// out. An interrupted way, on the other hand, may come back.
Task<> notice_loss(std::shared_ptr<Driver> driver, std::function<Task<bool>()> greets) {
    while (co_await driver->falls_silent()) {
        if (co_await greets() && !co_await driver->is_answered()) driver->give_up();
        co_await sleep(std::chrono::seconds(1));
    }
}

using Greets = std::function<Task<bool>()>;

Task<Result<std::shared_ptr<Connection>>> connect_node(NodeOptions node, DialContext context,
                                                       FoundServer server, TaskScope scope,
                                                       Greets greets) {
    auto session = disguised(std::move(server.session), CO_TRY(make_disguise(node.disguise)));
    std::string host = node.server.host_text();
    if (host.empty()) host = server.address.ip.text();
    co_return co_await connect(
        std::move(session), server.address,
        {node.tls, std::move(host), node.transport, node.handshake, std::move(greets)},
        std::move(context), std::move(scope));
}

Task<Result<std::shared_ptr<Connection>>> find_and_connect(NodeOptions node, DialContext context,
                                                           TaskScope scope, Greets greets) {
    FoundServer server = CO_TRY(co_await node.find(context));
    co_return co_await connect_node(std::move(node), std::move(context), std::move(server),
                                    std::move(scope), std::move(greets));
}

Task<Result<std::shared_ptr<Connection>>> dial_address(NodeOptions node, DialContext context,
                                                       SocketAddress server, TaskScope scope,
                                                       Greets greets) {
    server = context.services->sockets->map_address(server);
    if (const PortList& ports = node.hops.ports; !ports.empty()) server.port = ports.draw();
    auto session = CO_TRY(co_await open_node_detour(node.dial, context, server));
    OpenSession open;
    if (!session) {
        SocketOptions options = node.dial.over(context.services->socket_defaults);
        options.large_udp_buffers = options.whole_datagrams = true;
        open = CO_TRY(node_sockets(node.dial, context, server, std::move(options)));
        session = CO_TRY(open());
    }
    session = hopping(std::move(session), server, node.hops, std::move(open));
    co_return co_await connect_node(std::move(node), std::move(context),
                                    {std::move(session), server}, std::move(scope),
                                    std::move(greets));
}

Task<bool> succeeds(Task<Result<std::shared_ptr<Connection>>> dial) {
    co_return (co_await std::move(dial)).has_value();
}

}  // namespace

Task<Result<std::shared_ptr<Connection>>> connect(std::unique_ptr<PacketSession> session,
                                                  SocketAddress server, ClientOptions options,
                                                  DialContext context, TaskScope scope) {
    struct Owner {
        std::shared_ptr<TlsConnector> connector;
        std::unique_ptr<TlsClientHandshake> handshake;
    };
    const auto owner = std::make_shared<Owner>(std::move(options.tls));
    const auto until = context.deadline.value_or(Clock::now() + kHandshakeLimit);
    std::unique_ptr<TlsSession> tls;
    if (options.handshake) {
        tls = make_tls_session(CO_TRY(options.handshake()));
    } else {
        owner->handshake =
            CO_TRY(co_await owner->connector->begin(std::move(options.host), std::move(context)));
        tls = make_tls_session(owner->handshake->session(), owner);
    }
    const auto driver = CO_TRY(Driver::to_server(std::make_shared<Port>(std::move(session)), server,
                                                 std::move(tls), options.transport));
    auto connection = std::make_shared<Connection>(driver);
    if (!scope.spawn(Driver::run(driver, scope.token()))) co_return fail(ErrorKind::Cancelled);
    const Result<> outcome = co_await timeout(until - Clock::now(), driver->shake_hands());
    if (!outcome && owner->handshake) co_return fail(owner->handshake->explain(outcome.error()));
    CO_TRY(outcome);
    if (options.greets) scope.spawn_until_cancelled(notice_loss(driver, std::move(options.greets)));
    co_return connection;
}

Task<Result<std::shared_ptr<Connection>>> dial_node(NodeOptions node, DialContext context,
                                                    TaskScope scope) {
    CO_TRY(context.enter(node.dial.name));  // else it dials itself
    const auto trace = context.trace;
    DialContext later = context;  // for when this dial is long over
    later.deadline.reset();
    later.trace.reset();
    const auto dial = [&](SocketAddress address) {
        return dial_address(node, context, address, scope, [=] {
            return succeeds(dial_address(node, later, address, scope, nullptr));
        });
    };
    Result<std::shared_ptr<Connection>> connection;
    if (node.find) {
        connection = co_await find_and_connect(node, context, scope, [=] {
            return succeeds(find_and_connect(node, later, scope, nullptr));
        });
    } else if (!node.dial.dialer_proxy.empty()) {
        connection =
            co_await dial(CO_TRY(co_await resolve_node_server(node.dial, context, node.server)));
    } else {
        DialPlan plan = CO_TRY(co_await plan_node_server(node.dial, context, node.server));
        connection = co_await dial_addresses<std::shared_ptr<Connection>>(
            std::move(plan), node.server.port(), node.dial.ip_version,
            context.services->race_addresses, dial);
    }
    if (connection && trace) trace->mark(ConnectionPhase::Connected);
    co_return connection;
}

}  // namespace torvale::quic
