#include "inbound/listener_set.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "log/log.h"
#include "net/accept.h"
#include "platform/machine.h"
#include "server/datagram_socket.h"

namespace torvale {
namespace {

template <class Socket>
Result<std::unique_ptr<Socket>> open_socket(const ListenAddress& address, bool any_address) {
    if (address.ip) return Socket::open({*address.ip, address.port}, {false, any_address});
    const IpAddress all_ipv6{IpAddress::Family::V6};
    auto socket = Socket::open({all_ipv6, address.port}, {true, any_address});
    if (socket || socket.error().kind == ErrorKind::AddressInUse ||
        socket.error().kind == ErrorKind::PermissionDenied)
        return socket;
    return Socket::open({IpAddress(), address.port}, {false, any_address});
}

std::shared_ptr<PacketHandler> packet_handler_of(const InboundServer& server) {
    const auto* handler = std::get_if<std::shared_ptr<PacketHandler>>(&server.datagrams);
    return handler ? *handler : nullptr;
}

std::shared_ptr<SocketServer> socket_server_of(const InboundServer& server) {
    const auto* own = std::get_if<std::shared_ptr<SocketServer>>(&server.datagrams);
    return own ? *own : nullptr;
}

// What a listener binds at each of its addresses.
struct Networks {
    explicit Networks(const ListenerSpec& spec)
        : streams(spec.server.streams != nullptr),
          datagrams(packet_handler_of(spec.server) != nullptr),
          own_socket(socket_server_of(spec.server) != nullptr),
          any_address(spec.server.any_address),
          any_datagram(spec.server.any_datagram) {}

    bool streams, datagrams, own_socket, any_address, any_datagram;

    bool operator==(const Networks&) const = default;
};

}  // namespace

std::string ListenAddress::text() const {
    return ip ? SocketAddress{*ip, port}.text() : fmt::format(":{}", port);
}

// A listener at one of its addresses.
struct ListenerSet::Running {
    ListenerId id;
    ListenAddress address;
    Networks networks;
    std::unique_ptr<TcpListener> streams;       // null: none are served
    std::shared_ptr<DatagramSocket> datagrams;  // the same
    TaskScope scope;
    std::shared_ptr<TaskTracker> tasks;

    // What new connections and datagrams are served with.
    std::shared_ptr<ConnectionHandler> handler;
    std::shared_ptr<PacketHandler> packet_handler;
    std::shared_ptr<SocketServer> socket_server;
    std::shared_ptr<const ServerContext> context;

    bool is_for(const ListenerSpec& spec, const ListenAddress& wanted) const {
        return id == spec.id && address == wanted && networks == Networks(spec);
    }

    size_t sockets() const { return size_t{streams != nullptr} + (datagrams || socket_server); }

    // False: it has to start anew.
    bool follow(const ListenerSpec& spec, const std::shared_ptr<InboundHandler>& tunnel,
                SocketOptions options) {
        handler = spec.server.streams;
        ServerContext lent{scope, tunnel, spec.inbound};
        if (!spec.datagram_name.empty()) lent.datagram_name = spec.datagram_name;
        lent.inbound.over_datagrams = !handler;
        context = std::make_shared<ServerContext>(std::move(lent));
        packet_handler = packet_handler_of(spec.server);
        options.short_queue = spec.server.has_shared_connections;
        if (streams)
            if (const auto set = streams->set(options); !set)
                log_warning("{}: {}", spec.text, set.error().text());
        const auto next = socket_server_of(spec.server);
        if (socket_server) return socket_server->update(*next, context);
        if (next) socket_server = next->at_another_port();
        return true;
    }

    void take(DatagramBatch batch) {
        const SocketAddress& local = datagrams->udp().destination();
        packet_handler->handle(std::move(batch), local,
                               std::make_shared<DatagramSocketAt>(datagrams, local.ip), context);
    }
};

namespace {

// Keeps the handler for as long as it is at work.
Task<> serve(std::shared_ptr<ConnectionHandler> handler, std::unique_ptr<TcpStream> stream,
             std::shared_ptr<const ServerContext> context) {
    const auto remote = stream->peer_address(), local = stream->local_address();
    if (remote && local)
        co_await handler->handle(std::move(stream), {*remote, *local}, std::move(context));
}

}  // namespace

Result<std::shared_ptr<ListenerSet::Running>> ListenerSet::start(const ListenerSpec& spec,
                                                                 const ListenAddress& address,
                                                                 const SocketOptions& options) {
    const Networks networks(spec);
    if (!networks.streams && !networks.datagrams && !networks.own_socket)
        return fail(ErrorKind::InvalidInput, "no network to listen on");
    std::unique_ptr<TcpListener> streams;
    if (networks.streams) streams = TRY(open_socket<TcpListener>(address, spec.server.any_address));
    std::shared_ptr<DatagramSocket> datagrams;
    if (networks.datagrams) {
        auto socket = streams ? UdpSocket::open(streams->address(),
                                                {!address.ip.has_value(), spec.server.any_datagram})
                              : open_socket<UdpSocket>(address, spec.server.any_datagram);
        if (socket)
            datagrams = std::make_shared<DatagramSocket>(std::move(*socket));
        else if (streams &&
                 spec.server.any_datagram)  // which takes rights that the rest does not need
            log_warning("{} UDP listener failed: {}", spec.text, socket.error().text());
        else
            return fail(std::move(socket).error());
    }

    std::unique_ptr<UdpSocket> own_socket;
    if (networks.own_socket)
        own_socket = TRY(streams ? UdpSocket::open(streams->address(), {!address.ip.has_value()})
                                 : open_socket<UdpSocket>(address, false));

    const SocketAddress own = streams      ? streams->address()
                              : own_socket ? own_socket->local_address()
                                           : datagrams->udp().local_address();
    auto [scope, tasks] = scope_.nested(scope_.token().child());
    auto listener =
        std::make_shared<Running>(spec.id, address, networks, std::move(streams),
                                  std::move(datagrams), std::move(scope), std::move(tasks));
    listener->follow(spec, tunnel_, options);
    if (listener->streams)
        listener->scope.spawn_until_cancelled(
            accept_from(std::shared_ptr<TcpListener>(listener, listener->streams.get()),
                        [running = listener.get()](std::unique_ptr<TcpStream> stream) {
                            running->scope.spawn_until_cancelled(
                                serve(running->handler, std::move(stream), running->context));
                        }));
    if (listener->datagrams)
        listener->scope.spawn_until_cancelled(listener->datagrams->receive_all(
            [listener](DatagramBatch batch) { listener->take(std::move(batch)); }));
    if (own_socket)
        listener->scope.spawn_until_cancelled(
            holding(listener->socket_server,
                    listener->socket_server->serve(std::move(own_socket), listener->context)));
    log_info("{} proxy listening at: {}", spec.text, own.text());
    return listener;
}

Task<> ListenerSet::stop(std::vector<std::shared_ptr<Running>> listeners) {
    for (const auto& listener : listeners)
        listener->scope.token().cancel();
    for (const auto& listener : listeners)
        co_await listener->tasks->close_and_wait();
    for (const auto& listener : listeners)
        if (listener->datagrams) co_await listener->datagrams->close();  // the tunnel has it too
}

Task<std::vector<ListenerFault>> ListenerSet::apply(std::vector<ListenerSpec> wanted,
                                                    SocketOptions options) {
    auto old = std::exchange(running_, {});
    std::set<ListenerId> seen;
    std::vector<std::pair<const ListenerSpec*, const ListenAddress*>> missing;
    for (const ListenerSpec& spec : wanted) {
        if (!seen.insert(spec.id).second) {
            log_warning("{} is listed twice; the second is not started", spec.text);
            continue;
        }
        for (const ListenAddress& address : spec.addresses) {
            const auto kept = std::ranges::find_if(
                old, [&](const auto& listener) { return listener->is_for(spec, address); });
            if (kept == old.end() || !(*kept)->follow(spec, tunnel_, options)) {
                missing.emplace_back(&spec, &address);
                continue;
            }
            running_.push_back(std::move(*kept));
            old.erase(kept);
        }
    }
    co_await stop(std::move(old));

    // Connections need descriptors, too, and so does the profile that asks for fewer ports.
    const size_t most_sockets = most_descriptors() / 2;
    size_t sockets = 0;
    for (const auto& listener : running_)
        sockets += listener->sockets();
    std::vector<ListenerFault> faults;
    for (const auto [spec, address] : missing) {
        auto listener = sockets < most_sockets
                            ? start(*spec, *address, options)
                            : Result<std::shared_ptr<Running>>(fail_errno(EMFILE));
        if (listener)
            sockets += running_.emplace_back(std::move(*listener))->sockets();
        else
            faults.emplace_back(spec->id, spec->text, address->text(), listener.error());
    }
    co_return faults;
}

}  // namespace torvale
