#include "transport/grpc_client.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "base/percent.h"
#include "dial/session_pool.h"
#include "http/tunnel.h"
#include "transport/grpc_stream.h"

namespace torvale {
namespace {

using http::Http2Connection;

class GrpcClient final : public ClientTransport, public std::enable_shared_from_this<GrpcClient> {
  public:
    GrpcClient(const GrpcSettings& settings, NodeServer server, TaskScope scope)
        : request_(request(settings, server)),
          connections_(
              scope,
              {.max_connections = settings.max_connections,
               .min_streams = settings.min_streams,
               .max_streams = settings.max_streams,
               .usual_limit = 100},
              [server, scope,
               ping_interval = std::chrono::seconds(settings.ping_interval)](DialContext context) {
                  return dial(server, std::move(context), scope, ping_interval);
              }) {}

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context) override {
        auto first = CO_TRY(co_await call(context));
        context.deadline.reset();
        context.trace.reset();
        const auto again = [self = shared_from_this(), context] {
            return timeout(kAgainLimit, self->call(context));
        };
        co_return std::make_unique<GrpcStream>(
            std::make_unique<http::Tunnel>(std::move(first), again));
    }

    void reset() override { connections_.reset(); }

  private:
    static constexpr std::chrono::seconds kAgainLimit{15};

    static http::Http2Request request(const GrpcSettings& settings, const NodeServer& server) {
        http::Http2Request request{
            .method = "POST",
            .scheme = "https",
            .authority = server.name.empty() ? server.address.text() : server.name,
            .path = percent_encode(grpc_path(settings.service_name), "$&+,/:;=@"),
            .has_body = true};
        request.headers.add("content-type", "application/grpc");
        request.headers.add("user-agent",
                            settings.user_agent.empty() ? "grpc-go/1.36.0" : settings.user_agent);
        return request;
    }

    Task<Result<std::unique_ptr<http::SentRequest>>> call(DialContext context) {
        return connections_.open<http::SentRequest>(
            std::move(context), [this](std::shared_ptr<Http2Connection> connection) {
                return http::send(std::move(connection), request_);
            });
    }

    static Task<Result<std::shared_ptr<Http2Connection>>> dial(NodeServer server,
                                                               DialContext context, TaskScope scope,
                                                               std::chrono::seconds ping_interval) {
        auto stream = CO_TRY(co_await connect_to(std::move(server), std::move(context)));
        co_return Http2Connection::over(std::move(stream), scope,
                                        Http2Connection::KeepAlive{ping_interval});
    }

    const http::Http2Request request_;
    SessionPool<Http2Connection> connections_;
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
