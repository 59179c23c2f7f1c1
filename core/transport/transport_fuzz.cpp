#include <memory>

#include "async/runtime.h"
#include "net/testing.h"
#include "transport/grpc_stream.h"
#include "transport/server_transport.h"
#include "transport/simple_obfs.h"
#include "transport/upgrade.h"
#include "transport/websocket.h"
#include "transport/xhttp_sessions.h"

namespace torvale {
namespace {

Task<> answer_all(std::unique_ptr<Stream> stream) {
    for (;;) {
        const auto data = co_await stream->read();
        if (!data || data->empty() || !co_await stream->write(data->data())) break;
    }
    (void)co_await stream->shutdown();
}

// Whatever a peer sends, both ends of all transports come to an end with it.
Task<> run(std::string_view bytes) {
    const auto peer = [&] { return std::make_unique<testing::ScriptedStream>(bytes, 100); };
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    const auto serve = [](std::unique_ptr<Stream> stream, auto) {
        return answer_all(std::move(stream));
    };
    co_await serve_transports(peer(), {{"/", "/"}}, scope, serve);
    const XhttpListener requests{.padding_bytes = {0, 1000}, .max_post_bytes = {1000, 1000}};
    XhttpSessionBook sessions;
    co_await serve_transports(peer(), *ServerTransports::make({.xhttp = requests}, "", sessions),
                              scope, serve);
    for (const ObfsDisguise disguise : {ObfsDisguise::Http, ObfsDisguise::Tls}) {
        co_await answer_all(disguise_server(peer(), disguise));
        co_await answer_all(disguise_client(peer(), disguise, "a.test", 1));
    }
    for (const auto role : {websocket::Role::Client, websocket::Role::Server})
        co_await answer_all(std::make_unique<websocket::WebSocketStream>(peer(), role));
    co_await answer_all(std::make_unique<GrpcStream>(peer()));
    const auto request = std::make_shared<UpgradeRequest>(*UpgradeRequest::make({}, "a.test"));
    if (auto stream = co_await upgrade(peer(), request)) co_await answer_all(std::move(*stream));
}

}  // namespace
}  // namespace torvale

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    Runtime(0, Loop::Time::Virtual).run(run(as_text({data, size})));
    return 0;
}
