#include "transport/client_transport.h"

#include <utility>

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
                                                               NodeServer server, TaskScope) {
    if (std::holds_alternative<PlainTransport>(options))
        return std::make_shared<PlainClientTransport>(std::move(server));
    if (const auto* web_socket = std::get_if<WebSocketSettings>(&options)) {
        auto request = TRY(UpgradeRequest::make(*web_socket, server.address.host_text()));
        return std::make_shared<UpgradeTransport>(std::move(server), std::move(request));
    }
    return fail(ErrorKind::Unsupported, "this core can't dial over the node's network yet");
}

}  // namespace torvale
