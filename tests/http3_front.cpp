// A front for tests: takes requests over HTTP/3 and asks a server on loopback for the same over
// HTTP/2.
//     http3_front PORT CERTIFICATE KEY SERVER_PORT

#include <cstdio>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>

#include "async/race.h"
#include "async/runtime.h"
#include "http/http2_connection.h"
#include "http/http3.h"
#include "net/system_sockets.h"
#include "net/testing.h"
#include "quic/listener.h"
#include "tls/acceptor.h"

using namespace torvale;
using testing::must;

namespace {

std::string read_file(const char* path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

Task<Result<>> copy(Stream* from, Stream* to) {
    for (;;) {
        const Buffer data = CO_TRY(co_await from->read());
        if (data.empty()) co_return co_await to->shutdown();
        CO_TRY(co_await to->write(data.data()));
    }
}

Task<Result<>> answer(http::Http2Stream* from, http::Http3Stream* to) {
    const http::ResponseHead head = CO_TRY(co_await from->head());
    http::Headers fields;
    fields.add(":status", std::to_string(head.status));
    for (const auto [name, value] : head.headers)
        fields.add(name, value);
    CO_TRY(co_await to->send_fields(std::move(fields)));
    co_return co_await copy(from, to);
}

Task<> pass_on(std::unique_ptr<Stream> stream, uint16_t port, TaskScope scope) {
    http::Http3Stream client(std::move(stream));
    const auto head = co_await client.receive_fields();
    if (!head) co_return;
    http::Http2Request request{.has_body = true};
    for (const auto [name, value] : *head) {
        if (name == ":method") request.method = value;
        if (name == ":scheme") request.scheme = value;
        if (name == ":authority") request.authority = value;
        if (name == ":path") request.path = value;
        if (!name.starts_with(':')) request.headers.add(name, value);
    }
    const auto server = http::Http2Connection::over(
        must(co_await SystemSockets().connect_tcp({*IpAddress::parse("127.0.0.1"), port}, {})),
        scope, {});
    const auto asked = must(server->ask(std::move(request)));
    (void)co_await try_both(copy(&client, asked.get()), answer(asked.get(), &client));
}

Task<> serve(std::shared_ptr<quic::Connection> connection, uint16_t port, TaskScope scope) {
    must(co_await http::send_settings(connection));
    for (;;) {
        auto stream = co_await connection->accept();
        if (!stream) co_return;
        if ((*stream)->is_one_way())
            scope.spawn(
                http::PeerNotices::hear(std::make_shared<http::PeerNotices>(), std::move(*stream)));
        else
            scope.spawn(pass_on(std::move(*stream), port, scope));
    }
}

Task<> run(char** arguments) {
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    TlsAcceptors acceptors(nullptr, scope);
    quic::ServerOptions options{
        .tls = must(acceptors.build("front", {read_file(arguments[2]), read_file(arguments[3])},
                                    {.alpn = {"h3"}, .is_quic = true}))};
    quic::Listener listener(
        must(UdpSocket::open({*IpAddress::parse("127.0.0.1"), uint16_t(std::stoi(arguments[1]))})),
        std::move(options), scope);
    std::puts("ready");
    std::fflush(stdout);
    for (;;)
        scope.spawn(
            serve(must(co_await listener.accept()), uint16_t(std::stoi(arguments[4])), scope));
}

}  // namespace

int main(int, char** arguments) {
    Runtime().run(run(arguments));
}
