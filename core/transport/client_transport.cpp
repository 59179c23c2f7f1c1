#include "transport/client_transport.h"

#include <utility>

#include "async/race.h"
#include "base/random.h"
#include "http/tunnel.h"
#include "transport/grpc_client.h"
#include "transport/simple_obfs.h"
#include "transport/upgrade.h"

namespace torvale {
namespace {

class UpgradeTransport final : public ClientTransport {
  public:
    UpgradeTransport(NodeServer server, UpgradeRequest request)
        : server_(std::move(server)),
          request_(std::make_shared<UpgradeRequest>(std::move(request))) {}

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context) override {
        auto stream = CO_TRY(co_await connect_to(server_, std::move(context)));
        co_return co_await upgrade(std::move(stream), request_);
    }

  private:
    const NodeServer server_;
    const std::shared_ptr<const UpgradeRequest> request_;
};

// Each stream is the one request of its own connection.
class Http2Transport final : public ClientTransport {
  public:
    Http2Transport(const H2Settings& settings, NodeServer server, TaskScope scope)
        : hosts_(settings.hosts), server_(std::move(server)), scope_(std::move(scope)) {
        if (hosts_.empty()) hosts_ = {"www.example.com"};
        request_ = {.method = "PUT",
                    .scheme = "https",
                    .path = settings.path.empty() ? "/" : settings.path,
                    .has_body = true};
        request_.headers.add("accept-encoding", "identity");
        request_.headers.add("user-agent", "Go-http-client/2.0");
    }

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context) override {
        const auto deadline = context.deadline;
        http::Http2Request request = request_;
        request.authority = hosts_[random_below(hosts_.size())];
        const auto connection = http::Http2Connection::over(
            CO_TRY(co_await connect_to(server_, std::move(context))), scope_, {});
        co_return std::make_unique<http::Tunnel>(
            CO_TRY(co_await within(deadline, http::send(connection, std::move(request)))));
    }

  private:
    std::vector<std::string> hosts_;
    const NodeServer server_;
    const TaskScope scope_;
    http::Http2Request request_;
};

class RequestTransport final : public ClientTransport {
  public:
    RequestTransport(const HttpHeadSettings& settings, NodeServer server)
        : settings_(settings), server_(std::move(server)) {}

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context) override {
        auto stream = CO_TRY(co_await connect_to(server_, std::move(context)));
        co_return disguise_as_request(std::move(stream), settings_, server_.address.host_text());
    }

  private:
    const HttpHeadSettings settings_;
    const NodeServer server_;
};

class PlainClientTransport final : public ClientTransport {
  public:
    explicit PlainClientTransport(NodeServer server) : server_(std::move(server)) {}

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context) override {
        return connect_to(server_, std::move(context));
    }

  private:
    const NodeServer server_;
};

}  // namespace

Result<std::shared_ptr<ClientTransport>> make_client_transport(const NodeTransport& options,
                                                               NodeServer server, TaskScope scope) {
    if (std::holds_alternative<PlainTransport>(options))
        return std::make_shared<PlainClientTransport>(std::move(server));
    if (const auto* web_socket = std::get_if<WebSocketSettings>(&options)) {
        auto request = TRY(UpgradeRequest::make(*web_socket, server.address.host_text()));
        return std::make_shared<UpgradeTransport>(std::move(server), std::move(request));
    }
    if (const auto* grpc = std::get_if<GrpcSettings>(&options))
        return make_grpc_client(*grpc, std::move(server), std::move(scope));
    if (const auto* http2 = std::get_if<H2Settings>(&options))
        return std::make_shared<Http2Transport>(*http2, std::move(server), std::move(scope));
    if (const auto* head = std::get_if<HttpHeadSettings>(&options))
        return std::make_shared<RequestTransport>(*head, std::move(server));
    return fail(ErrorKind::Unsupported, "this core can't dial over the node's network yet");
}

}  // namespace torvale
