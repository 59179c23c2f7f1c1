#include "inbound/listener_set.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

#include "log/log.h"
#include "net/accept.h"

namespace torvale {
namespace {

Result<std::unique_ptr<TcpListener>> open_socket(const ListenAddress& address, bool any_address) {
    if (address.ip) return TcpListener::open({*address.ip, address.port}, {false, any_address});
    const IpAddress all_ipv6{IpAddress::Family::V6};
    auto listener = TcpListener::open({all_ipv6, address.port}, {true, any_address});
    if (listener || listener.error().kind == ErrorKind::AddressInUse ||
        listener.error().kind == ErrorKind::PermissionDenied)
        return listener;
    return TcpListener::open({IpAddress(), address.port}, {false, any_address});
}

}  // namespace

std::string ListenAddress::text() const {
    return ip ? SocketAddress{*ip, port}.text() : fmt::format(":{}", port);
}

// One socket of a listener.
struct ListenerSet::Running {
    ListenerId id;
    ListenAddress address;
    std::unique_ptr<TcpListener> socket;
    bool any_address;
    TaskScope scope;
    std::shared_ptr<TaskTracker> tasks;

    // What new connections are served with.
    std::shared_ptr<ConnectionHandler> handler;
    std::shared_ptr<const ServerContext> context;

    bool is_for(const ListenerSpec& spec, const ListenAddress& wanted) const {
        return id == spec.id && address == wanted && any_address == spec.any_address;
    }

    void follow(const ListenerSpec& spec, const std::shared_ptr<InboundHandler>& tunnel,
                const SocketOptions& options) {
        handler = spec.server.streams;
        InboundInfo inbound = spec.inbound;
        inbound.kind = spec.server.kind;
        context = std::make_shared<ServerContext>(scope, tunnel, std::move(inbound));
        if (const auto set = socket->keep_alive(options); !set)
            log_warning("{}: {}", spec.text, set.error().text());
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
    if (!spec.server.streams) return fail(ErrorKind::InvalidInput, "no network to listen on");
    auto socket = TRY(open_socket(address, spec.any_address));
    auto [scope, tasks] = scope_.nested(scope_.token().child());
    auto listener = std::make_shared<Running>(spec.id, address, std::move(socket), spec.any_address,
                                              std::move(scope), std::move(tasks));
    listener->follow(spec, tunnel_, options);
    listener->scope.spawn_until_cancelled(
        accept_from(std::shared_ptr<TcpListener>(listener, listener->socket.get()),
                    [running = listener.get()](std::unique_ptr<TcpStream> stream) {
                        running->scope.spawn_until_cancelled(
                            serve(running->handler, std::move(stream), running->context));
                    }));
    log_info("{} proxy listening at: {}", spec.text, listener->socket->address().text());
    return listener;
}

Task<> ListenerSet::stop(std::vector<std::shared_ptr<Running>> listeners) {
    for (const auto& listener : listeners)
        listener->scope.token().cancel();
    for (const auto& listener : listeners)
        co_await listener->tasks->close_and_wait();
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
            if (kept == old.end()) {
                missing.emplace_back(&spec, &address);
                continue;
            }
            (*kept)->follow(spec, tunnel_, options);
            running_.push_back(std::move(*kept));
            old.erase(kept);
        }
    }
    co_await stop(std::move(old));

    std::vector<ListenerFault> faults;
    for (const auto [spec, address] : missing) {
        auto listener = start(*spec, *address, options);
        if (listener)
            running_.push_back(std::move(*listener));
        else
            faults.emplace_back(spec->id, spec->text, address->text(), listener.error());
    }
    co_return faults;
}

}  // namespace torvale
