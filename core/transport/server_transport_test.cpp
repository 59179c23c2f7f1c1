#include "transport/server_transport.h"

#include <gtest/gtest.h>

#include "async/race.h"
#include "http/http2_connection.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale {
namespace {

using testing::must;

// The same connection serves calls of the listener's service and turns others away.
TEST(ServerTransport, AnswersRequestsOverHttp2) {
    struct Request {
        std::string method, path, type;
        uint16_t status;
        std::string body;
    };
    const Request requests[] = {
        {"POST", "/calls/Tun", "application/grpc+proto", 200, ""},
        {"POST", "/calls/Tun", "text/plain", 404, "404 page not found\n"},
        {"GET", "/calls/Tun", "application/grpc", 404, "404 page not found\n"},
        {"HEAD", "/", "", 404, ""},
        {"GET", "/ws?x", "", 500, "invalid connection, maybe HTTP/2\n"},
    };
    Runtime().run([](std::span<const Request> requests) -> Task<> {
        auto [near, far] = make_pipe();
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        scope.spawn_until_cancelled(
            serve_transports(std::move(far), {{.web_socket = "/ws", .grpc_service = "calls"}},
                             scope, [](std::unique_ptr<Stream> stream, auto) -> Task<> {
                                 must(co_await stream->shutdown());
                                 (void)co_await stream->read();
                             }));
        const auto connection = http::Http2Connection::over(std::move(near), scope, {});
        for (const Request& r : requests) {
            http::Http2Request request{
                .method = r.method, .scheme = "https", .authority = "a.test", .path = r.path};
            if (!r.type.empty()) request.headers.add("content-type", r.type);
            const auto stream = must(connection->ask(std::move(request)));
            EXPECT_EQ(must(co_await stream->head()).status, r.status) << r.method << r.path;
            EXPECT_EQ(co_await testing::read_all(stream.get()), r.body);
        }
    }(requests));
}

// Many a stranger would fill the listener's memory, and read no answers.
TEST(ServerTransport, KeepsNothingOfRefusedRequests) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        using namespace std::chrono_literals;
        auto [near, far] = make_pipe();
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        scope.spawn_until_cancelled(
            serve_transports(std::move(far), {{.grpc_service = "calls"}}, scope,
                             [](auto, auto) -> Task<> { return std::monostate(); }));
        const auto connection = http::Http2Connection::over(
            std::move(near), scope, {},
            {.settings = {{.id = 4, .value = 0}}, .window = 65535});  // no room for any answer
        std::vector<std::unique_ptr<http::Http2Stream>> streams;
        for (int i = 0; i < 5; ++i) {
            auto& stream = streams.emplace_back(must(connection->ask({.method = "POST",
                                                                      .scheme = "https",
                                                                      .authority = "a.test",
                                                                      .path = "/",
                                                                      .has_body = true})));
            EXPECT_TRUE(co_await timeout(1s, stream->write(as_bytes(std::string(1'000'000, 'x')))));
        }
        co_await sleep(16s);
        for (const auto& stream : streams)
            EXPECT_TRUE(co_await timeout(1s, stream->broken()));
    }());
}

}  // namespace
}  // namespace torvale
