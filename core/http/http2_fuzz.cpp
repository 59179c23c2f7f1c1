#include <memory>

#include "async/race.h"
#include "async/runtime.h"
#include "http/http2_connection.h"
#include "http/http2_server.h"
#include "net/testing.h"

namespace torvale::http {
namespace {

// Whatever a server sends, requests come to an end with it.
Task<> ask(Bytes answers) {
    const auto tracker = std::make_shared<TaskTracker>();
    const auto connection = Http2Connection::over(
        std::make_unique<testing::ScriptedStream>(as_text(answers)),
        TaskScope(Loop::here(), tracker, Token()), Http2Connection::KeepAlive{});
    std::vector<std::unique_ptr<Http2Stream>> streams;
    for (const bool has_body : {false, true})
        if (auto stream = connection->ask({.method = "POST",
                                           .scheme = "https",
                                           .authority = "a.test",
                                           .path = "/",
                                           .has_body = has_body}))
            streams.push_back(std::move(*stream));
    for (const auto& stream : streams) {
        if (!co_await stream->head()) continue;
        for (;;) {
            const auto data = co_await stream->read();
            if (!data || data->empty()) break;
        }
    }
}

// Whatever a client sends, serving it comes to an end.
Task<> serve(Bytes requests) {
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    const auto echo = [](std::unique_ptr<Http2Exchange> exchange) -> Task<> {
        if (!exchange->answer(200, {})) co_return;
        for (;;) {
            const auto data = co_await exchange->read();
            if (!data || data->empty() || !co_await exchange->write(data->data())) co_return;
        }
    };
    const std::string all = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + std::string(as_text(requests));
    co_await serve_http2(std::make_unique<testing::ScriptedStream>(all), [&](auto exchange) {
        scope.spawn_until_cancelled(echo(std::move(exchange)));
    });
}

}  // namespace
}  // namespace torvale::http

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    Runtime(0, Loop::Time::Virtual).run(http::ask({data, size}));
    Runtime(0, Loop::Time::Virtual).run(http::serve({data, size}));
    return 0;
}
