#include <memory>

#include "async/race.h"
#include "async/runtime.h"
#include "http/http2_connection.h"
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

}  // namespace
}  // namespace torvale::http

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    torvale::Runtime(0, torvale::Loop::Time::Virtual).run(torvale::http::ask({data, size}));
    return 0;
}
