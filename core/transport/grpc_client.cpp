#include "transport/grpc_client.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

#include "async/race.h"
#include "base/percent.h"
#include "dial/session_slot.h"
#include "http/http2_connection.h"
#include "transport/grpc_stream.h"
#include "transport/http2_tunnel.h"

namespace torvale {
namespace {

using http::Http2Connection;

constexpr auto kDialLimit = std::chrono::seconds(15);  // others may wait for the connection too

struct Carrier {
    explicit Carrier(TaskScope scope) : connection(std::move(scope)) {}

    size_t streams() const {
        const auto open = connection.current();
        return opening + (open ? open->streams() : 0);
    }
    bool has_room() const {
        constexpr size_t kUsualLimit = 100;
        const auto open = connection.current();
        return streams() < (open ? open->most_streams().value_or(kUsualLimit) : kUsualLimit);
    }

    SessionSlot<Http2Connection> connection;
    size_t opening = 0;  // streams that wait for it
};

class Opening {
  public:
    explicit Opening(Carrier& carrier) : count_(carrier.opening) { ++count_; }
    Opening(const Opening&) = delete;
    ~Opening() { --count_; }

  private:
    size_t& count_;
};

class GrpcClient final : public ClientTransport {
  public:
    GrpcClient(const GrpcSettings& settings, NodeServer server, TaskScope scope)
        : settings_(settings), server_(std::move(server)), scope_(std::move(scope)) {
        request_ = {.method = "POST",
                    .scheme = "https",
                    .authority = server_.name,
                    .path = percent_encode(grpc_path(settings.service_name), "$&+,/:;=@"),
                    .has_body = true};
        if (request_.authority.empty()) request_.authority = server_.address.text();
        request_.headers.add("content-type", "application/grpc");
        request_.headers.add("user-agent",
                             settings.user_agent.empty() ? "grpc-go/1.36.0" : settings.user_agent);
    }

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context) override {
        for (bool is_second = false;; is_second = true) {
            const auto carrier = choose(context.barred_node.has_value());
            const Opening opening(*carrier);
            const auto connection = CO_TRY(co_await connect(carrier, context));
            const auto ready = co_await within(context.deadline, connection->ready());
            if (ready)
                co_return std::make_unique<GrpcStream>(
                    std::make_unique<Http2Tunnel>(CO_TRY(connection->ask(request_))));
            // It may have gone just now, and another one does better.
            if (is_second || ready.error().kind == ErrorKind::TimedOut)
                co_return fail(ready.error());
        }
    }

    void reset() override {
        for (const auto& carrier : carriers_)
            carrier->connection.reset();
    }

  private:
    // The least used connection, unless the settings want another one now.
    std::shared_ptr<Carrier> choose(bool is_private) {
        if (is_private) return std::make_shared<Carrier>(scope_);
        std::erase_if(carriers_, [](const auto& carrier) {
            return carrier->opening == 0 && !carrier->connection.current();
        });
        std::shared_ptr<Carrier> best;
        for (const auto& carrier : carriers_)
            if (carrier->has_room() && (!best || carrier->streams() < best->streams()))
                best = carrier;
        if (best && takes_one_more(*best)) return best;
        return carriers_.emplace_back(std::make_shared<Carrier>(scope_));
    }

    bool takes_one_more(const Carrier& carrier) const {
        const size_t streams = carrier.streams();
        if (streams == 0) return true;
        if (settings_.max_connections > 0)
            return carriers_.size() >= settings_.max_connections || streams < settings_.min_streams;
        return (settings_.min_streams == 0 && settings_.max_streams == 0) ||
               streams < settings_.max_streams;
    }

    Task<Result<std::shared_ptr<Http2Connection>>> connect(std::shared_ptr<Carrier> carrier,
                                                           DialContext context) {
        // The others wait for this connection too, whatever becomes of the one that dials it.
        DialContext own = context;
        if (!own.barred_node) own.deadline.reset();
        own.trace.reset();
        return carrier->connection.acquire(
            std::move(context),
            timeout(kDialLimit, dial(server_, std::move(own), scope_,
                                     std::chrono::seconds(settings_.ping_interval))));
    }

    static Task<Result<std::shared_ptr<Http2Connection>>> dial(NodeServer server,
                                                               DialContext context, TaskScope scope,
                                                               std::chrono::seconds ping_interval) {
        auto stream = CO_TRY(co_await connect_to(std::move(server), std::move(context)));
        co_return Http2Connection::over(std::move(stream), scope,
                                        Http2Connection::KeepAlive{ping_interval});
    }

    const GrpcSettings settings_;
    const NodeServer server_;
    const TaskScope scope_;
    http::Http2Request request_;
    std::vector<std::shared_ptr<Carrier>> carriers_;
};

}  // namespace

std::shared_ptr<ClientTransport> make_grpc_client(const GrpcSettings& settings, NodeServer server,
                                                  TaskScope scope) {
    return std::make_shared<GrpcClient>(settings, std::move(server), std::move(scope));
}

std::string grpc_path(std::string_view service) {
    if (service.empty()) service = "GunService";
    return service.starts_with('/') ? std::string(service) : "/" + std::string(service) + "/Tun";
}

}  // namespace torvale
