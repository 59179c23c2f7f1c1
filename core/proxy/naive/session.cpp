#include "proxy/naive/session.h"

#include <utility>

#include "base/number.h"
#include "http/http3.h"

namespace torvale::naive {
namespace {

using namespace std::chrono_literals;

constexpr uint64_t kRequestRejected = 0x10b;
constexpr int32_t kWeight = 147;

class OverHttp2 final : public Session {
  public:
    explicit OverHttp2(std::shared_ptr<http::Http2Connection> connection)
        : connection_(std::move(connection)) {}

    bool is_open() const override {
        return connection_->is_open() && connection_->silence() <= kPatience;
    }
    void close() override { connection_->close(); }

    Task<Result<std::unique_ptr<Request>>> ask(std::string destination,
                                               http::Headers headers) override {
        struct Asked final : Request {
            using Request::Request;
            Task<Result<http::ResponseHead>> answer() override {
                return static_cast<http::Http2Stream&>(*below_).head();
            }
        };
        const auto connection = connection_;
        CO_TRY(co_await connection->ready());
        co_return std::make_unique<Asked>(
            CO_TRY(connection->ask({.method = "CONNECT",
                                    .authority = std::move(destination),
                                    .headers = std::move(headers),
                                    .has_body = true,
                                    .weight = kWeight})));
    }

  private:
    static constexpr auto kPatience = 5s;

    const std::shared_ptr<http::Http2Connection> connection_;
};

class OverHttp3 final : public Session {
  public:
    explicit OverHttp3(std::shared_ptr<http::Http3Client> client) : client_(std::move(client)) {}

    bool is_open() const override { return client_->is_open(); }
    void close() override { client_->connection().close(0, "network changed"); }

    Task<Result<std::unique_ptr<Request>>> ask(std::string destination,
                                               http::Headers headers) override {
        struct Asked final : Request {
            Asked(std::unique_ptr<http::Http3Stream> stream,
                  std::shared_ptr<http::Http3Client> client)
                : Request(std::move(stream)), client_(std::move(client)) {}

            Task<Result<http::ResponseHead>> answer() override {
                auto headers =
                    CO_TRY(co_await static_cast<http::Http3Stream&>(*below_).receive_fields());
                const auto status = parse_number<uint16_t>(headers.find(":status").value_or(""));
                co_return http::ResponseHead{.status = status.value_or(0),
                                             .headers = std::move(headers)};
            }

            const std::shared_ptr<http::Http3Client> client_;
        };
        const auto client = client_;
        http::Headers head;
        head.add(":method", "CONNECT");
        head.add(":authority", destination);
        for (const auto [name, value] : headers)
            head.add(name, value);
        auto request = CO_TRY(co_await client->request(std::move(head)));
        co_return std::make_unique<Asked>(std::move(request.stream), client);
    }

  private:
    const std::shared_ptr<http::Http3Client> client_;
};

}  // namespace

bool is_unseen(const Error& error) {
    if (error.find<http::RequestUnseen>()) return true;
    const auto* reset = error.find<quic::StreamReset>();
    return reset && reset->code == kRequestRejected;
}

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
        http::Http2Connection::KeepAlive{.silence = 10s, .only_with_streams = true},
        way->greeting));
}

}  // namespace torvale::naive
