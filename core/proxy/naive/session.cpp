#include "proxy/naive/session.h"

#include <utility>

namespace torvale::naive {
namespace {

using namespace std::chrono_literals;

http::Http2Request request_for(std::string destination, http::Headers headers) {
    constexpr int32_t kWeight = 147;
    return {.method = "CONNECT",
            .authority = std::move(destination),
            .headers = std::move(headers),
            .has_body = true,
            .weight = kWeight};
}

class OverHttp2 final : public Session {
  public:
    explicit OverHttp2(std::shared_ptr<http::Http2Connection> connection)
        : connection_(std::move(connection)) {}

    bool is_open() const override {
        return connection_->is_open() &&
               connection_->streams() < connection_->most_streams().value_or(SIZE_MAX);
    }
    void close() override { connection_->close(); }

    Task<Result<std::unique_ptr<http::SentRequest>>> ask(std::string destination,
                                                         http::Headers headers) override {
        return http::send(connection_, request_for(std::move(destination), std::move(headers)));
    }

  private:
    const std::shared_ptr<http::Http2Connection> connection_;
};

class OverHttp3 final : public Session {
  public:
    explicit OverHttp3(std::shared_ptr<http::Http3Client> client) : client_(std::move(client)) {}

    bool is_open() const override { return client_->is_open(); }
    void close() override { client_->connection().close(0, "network changed"); }

    Task<Result<std::unique_ptr<http::SentRequest>>> ask(std::string destination,
                                                         http::Headers headers) override {
        return http::send(client_, request_for(std::move(destination), std::move(headers)));
    }

  private:
    const std::shared_ptr<http::Http3Client> client_;
};

}  // namespace

Task<Result<std::shared_ptr<Session>>> connect(std::shared_ptr<const Way> way,
                                               DialContext context) {
    constexpr uint64_t kLongestHead = 256 * 1024;
    if (way->quic) {
        auto connection =
            CO_TRY(co_await quic::dial_node(*way->quic, std::move(context), way->scope));
        co_return std::make_shared<OverHttp3>(CO_TRY(co_await http::Http3Client::start(
            std::move(connection), {.longest_head = kLongestHead}, way->scope)));
    }
    const NodeServer& server = way->server;
    auto secured = CO_TRY(
        co_await open_tls([&] { return dial_node_server(server.dial, context, server.address); },
                          server.tls, server.address.host_text(), context));
    if (secured.alpn != "h2") co_return fail(ErrorKind::Other, "naive server did not negotiate h2");
    co_return std::make_shared<OverHttp2>(http::Http2Connection::over(
        std::move(secured.stream), way->scope,
        http::Http2Connection::KeepAlive{
            .silence = 10s, .only_with_streams = true, .by_ping = false},
        way->greeting));
}

}  // namespace torvale::naive
