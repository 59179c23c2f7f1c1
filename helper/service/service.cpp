#include "service/service.h"

#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <memory>
#include <utility>

#include "async/fd.h"
#include "async/race.h"
#include "async/task_scope.h"
#include "base/sockaddr.h"
#include "http/connection.h"
#include "platform/owned_fd.h"
#include "platform/signals.h"
#include "platform/socket_owner.h"
#include "service/announce.h"
#include "service/core_slot.h"
#include "service/log_ring.h"
#include "service/routes.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr size_t kMostConnections = 32;
constexpr auto kDrainLimit = 5s;

Result<std::unique_ptr<Fd>> listen_on_loopback() {
    OwnedFd socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (!socket || bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        listen(socket.get(), 128) != 0)
        return fail_errno(errno);
    return std::make_unique<Fd>(socket.release());
}

SocketAddress own_address(const Fd& socket) {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return from_sockaddr(address).value_or(SocketAddress{});
}

class Server : public std::enable_shared_from_this<Server> {
  public:
    explicit Server(ServiceSettings settings) : settings_(std::move(settings)) {}

    // Until it is dropped.
    Task<> accept(Fd* listener) {
        const SocketAddress here = own_address(*listener);
        bool was_full = false;
        for (;;) {
            sockaddr_storage peer{};
            socklen_t size = sizeof peer;
            const int socket = accept4(listener->get(), reinterpret_cast<sockaddr*>(&peer), &size,
                                       SOCK_NONBLOCK | SOCK_CLOEXEC);
            if (socket < 0 && errno == EAGAIN) {
                co_await listener->readable();
                continue;
            }
            if (socket < 0) {
                log_.add("Helper could not accept a connection: " +
                         Error::from_errno(errno).text());
                co_await sleep(1s);
                continue;
            }
            auto connection = std::make_unique<Fd>(socket);
            if (!is_owner(from_sockaddr(peer), here)) continue;
            const bool is_full = connections_->size() >= kMostConnections;
            if (is_full && !std::exchange(was_full, true))
                log_.add("Helper reached its concurrent connection limit and dropped a connection");
            if (is_full) continue;
            was_full = false;
            auto served = http::serve(
                std::move(connection),
                [this](http::Request* request) { return routes_.answer(request); }, stop_);
            connection_scope_.spawn(holding(shared_from_this(), std::move(served)));
        }
    }

    // Lets the requests end that are being answered, then the core.
    Task<> finish() {
        stop_.cancel();
        (void)co_await timeout(kDrainLimit, connections_->close_and_wait());
        if (const auto ended = co_await slot_.close(); !ended)
            log_.add("Helper could not stop the managed Core on shutdown: " + ended.error().text());
    }

  private:
    // Every program of the machine can connect, whoever runs it.
    bool is_owner(const std::optional<SocketAddress>& peer, const SocketAddress& here) {
        const auto socket = peer ? find_socket(Network::Tcp, *peer, here) : std::nullopt;
        if (socket && socket->user == settings_.owner) return true;
        if (!std::exchange(has_refused_, true))
            log_.add("Helper refused a connection from an account other than its owner");
        return false;
    }

    const ServiceSettings settings_;
    LogRing log_;
    CoreSlot slot_{settings_.core, log_};
    Routes routes_{slot_, log_, settings_.core, settings_.own_path};

    const Token stop_;
    const std::shared_ptr<TaskTracker> connections_ = std::make_shared<TaskTracker>();
    const TaskScope connection_scope_{Loop::here(), connections_, stop_};
    bool has_refused_ = false;
};

}  // namespace

Task<Result<>> run_service(ServiceSettings settings) {
    Signals stop{SIGINT, SIGTERM};
    auto listener = listen_on_loopback();
    if (!listener) co_return fail(listener.error().while_doing("bind helper server"));
    const auto port = PublishedPort::publish(settings.runtime_folder, own_address(**listener).port);
    if (!port) co_return fail(port.error().while_doing("publish helper server port"));

    const auto server = std::make_shared<Server>(std::move(settings));
    if (auto told = tell_supervisor("READY=1"); !told)
        co_return fail(told.error().while_doing("report helper service running"));
    (void)co_await race(stop.next(), server->accept(listener->get()));
    (void)tell_supervisor("STOPPING=1");
    listener->reset();
    co_await server->finish();
    co_return Result<>{};
}

}  // namespace torvale
