#include <gtest/gtest.h>
#include <openssl/x509.h>

#include "async/runtime.h"
#include "net/testing.h"
#include "quic/client.h"
#include "quic/listener.h"
#include "tls/acceptor.h"
#include "tls/testing.h"
#include "tls/trust_store.h"

namespace torvale::quic {
namespace {

using testing::must;

// A server and its clients on loopback.
struct Endpoints {
    Endpoints() : scope(Loop::here(), std::make_shared<TaskTracker>(), Token()) {}
    ~Endpoints() { scope.token().cancel(); }

    ServerOptions server_options() {
        TlsAcceptors acceptors(nullptr, scope);
        return {.tls =
                    must(acceptors.build("echo", {identity.certificate_pem(), identity.key_pem()},
                                         {.alpn = {"echo"}, .is_quic = true}))};
    }

    void listen(ServerOptions options) {
        listener.emplace(must(UdpSocket::open({*IpAddress::parse("127.0.0.1"), 0})),
                         std::move(options), scope);
    }

    Task<Result<std::shared_ptr<Connection>>> dial(std::vector<std::string> alpn = {"echo"}) {
        const auto connectors =
            make_tls_connectors(TrustStore::with({identity.certificate_pem()}), nullptr);
        ClientOptions options{.tls = must(connectors->get({.alpn = std::move(alpn)})),
                              .host = "example.test"};
        auto socket = must(UdpSocket::open({*IpAddress::parse("127.0.0.1"), 0}));
        return connect(std::move(socket), listener->local_address(), std::move(options), {}, scope);
    }

    testing::Identity identity{{}};
    TaskScope scope;
    std::optional<Listener> listener;
};

Task<> echo(std::unique_ptr<QuicStream> stream) {
    for (;;) {
        Buffer data = must(co_await stream->read());
        if (data.empty()) break;
        must(co_await stream->write_buffer(std::move(data)));
    }
    must(co_await stream->shutdown());
}

TEST(Quic, CarriesStreamsBothWays) {
    Runtime().run([]() -> Task<> {
        Endpoints ends;
        ends.listen(ends.server_options());
        const auto client = must(co_await ends.dial());
        const auto server = must(co_await ends.listener->accept());
        EXPECT_EQ(client->alpn(), "echo");
        EXPECT_EQ(server->alpn(), "echo");

        std::string text;
        for (int i = 0; i < 500'000; ++i)
            text += std::to_string(i);
        auto stream = must(co_await client->open());
        const auto answer = [](Connection* server) -> Task<Result<>> {
            co_await echo(must(co_await server->accept()));
            co_return Result<>{};
        };
        const auto ask = [](Stream* stream, const std::string* text) -> Task<Result<>> {
            const auto say = [](Stream* stream, std::string text) -> Task<Result<>> {
                co_await testing::say_and_shut(stream, std::move(text));
                co_return Result<>{};
            };
            const auto hear = [](Stream* stream, const std::string* text) -> Task<Result<>> {
                EXPECT_TRUE(co_await testing::read_all(stream) == *text);
                co_return Result<>{};
            };
            co_return co_await try_both(say(stream, *text), hear(stream, text));
        };
        must(co_await try_both(answer(server.get()), ask(stream.get(), &text)));
    }());
}

}  // namespace
}  // namespace torvale::quic
