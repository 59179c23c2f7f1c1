#include "service/service.h"

#include <fmt/format.h>

#include <chrono>
#include <csignal>
#include <memory>
#include <utility>

#include "async/fd.h"
#include "async/fd_io.h"
#include "async/race.h"
#include "async/task_scope.h"
#include "http/connection.h"
#include "platform/local_socket.h"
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

class Server : public std::enable_shared_from_this<Server> {
  public:
    explicit Server(ServiceSettings settings) : settings_(std::move(settings)) {}

    // Until it is dropped.
    Task<> accept(Fd* listener) {
        bool was_full = false;
        for (;;) {
            auto connection = co_await accept_client(listener);
            if (!connection) {
                log_.add("Helper could not accept a connection: " + connection.error().text());
                co_await sleep(1s);
                continue;
            }
            if (!is_owner((*connection)->get())) continue;
            const bool is_full = connections_->size() >= kMostConnections;
            if (is_full && !std::exchange(was_full, true))
                log_.add("Helper reached its concurrent connection limit and dropped a connection");
            if (is_full) continue;
            was_full = false;
            auto served = http::serve(
                *std::move(connection),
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
    bool is_owner(int connection) {
        if (user_beyond(connection) == settings_.owner) return true;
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
    auto opened = LoopbackListener::open();
    if (!opened) co_return fail(opened.error().while_doing("bind helper server"));
    auto listener = std::make_unique<Fd>(opened->socket.release());
    const auto published = PublishedPort::publish(settings.runtime_folder, opened->port);
    if (!published) co_return fail(published.error().while_doing("publish helper server port"));

    const auto server = std::make_shared<Server>(std::move(settings));
    if (auto told = tell_supervisor("READY=1"); !told)
        co_return fail(told.error().while_doing("report helper service running"));
    (void)co_await race(stop.next(), server->accept(listener.get()));
    (void)tell_supervisor("STOPPING=1");
    listener.reset();
    co_await server->finish();
    co_return Result<>{};
}

}  // namespace torvale
