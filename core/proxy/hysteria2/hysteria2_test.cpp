#include <gtest/gtest.h>
#include <openssl/x509.h>

#include "proxy/hysteria2/listener.h"
#include "proxy/hysteria2/protocol.h"
#include "proxy/hysteria2/server.h"
#include "proxy/hysteria2/session.h"
#include "quic/client.h"
#include "server/testing.h"
#include "tls/acceptor.h"
#include "tls/testing.h"
#include "tls/trust_store.h"

namespace torvale::hysteria2 {
namespace {

using namespace std::chrono_literals;
using namespace testing;

struct Node {
    Node() {
        Hysteria2ListenerOptions options;
        options.users = {{"a", "secret"}};
        options.tls = {.certificate = identity.certificate_pem(),
                       .private_key = identity.key_pem()};
        options.windows = {1 << 20, 1 << 20};
        const ServerSupplies supplies{.acceptors = std::make_shared<TlsAcceptors>(nullptr, scope),
                                      .listener = "node"};
        auto socket = must(UdpSocket::open({*IpAddress::parse("127.0.0.1"), 0}));
        address = socket->local_address();
        server = std::get<std::shared_ptr<SocketServer>>(
            must(build_hysteria2_server(&options, supplies)).datagrams);
        scope.spawn_until_cancelled(server->serve(
            std::move(socket), std::make_shared<ServerContext>(ServerContext{scope, tunnel, {}})));
    }
    ~Node() { scope.token().cancel(); }

    Task<std::shared_ptr<quic::Connection>> connect() {
        const auto connectors =
            make_tls_connectors(TrustStore::with({identity.certificate_pem()}), nullptr);
        quic::ClientOptions options{.tls = must(connectors->get({.alpn = {"h3"}})),
                                    .host = "example.test"};
        auto socket = must(UdpSocket::open({*IpAddress::parse("127.0.0.1"), 0}));
        co_return must(co_await quic::connect(std::move(socket), address, std::move(options), {},
                                              client_scope));
    }

    testing::Identity identity{{}};
    std::shared_ptr<TaskTracker> tasks = std::make_shared<TaskTracker>();
    TaskScope scope{Loop::here(), tasks, Token()};
    TaskScope client_scope{Loop::here(), std::make_shared<TaskTracker>(), scope.token()};
    std::shared_ptr<FakeTunnel> tunnel = std::make_shared<FakeTunnel>(scope, echo);
    std::shared_ptr<SocketServer> server;
    SocketAddress address;
};

TEST(Hysteria2, KeepsNothingOfStrangers) {
    Runtime().run([]() -> Task<> {
        Node node;
        co_await sleep(1ms);
        const size_t before = node.tasks->size();
        for (int i = 0; i < 5; ++i) {
            const auto connection = co_await node.connect();
            const auto login = co_await ClientSession::log_in(connection, {.password = "wrong"},
                                                              node.client_scope);
            EXPECT_EQ(login.error().text(), "authentication failed, status code: 404");
            EXPECT_GT(node.tasks->size(), before);
            connection->close(0);
        }
        for (int i = 0; i < 500 && node.tasks->size() > before; ++i)
            co_await sleep(10ms);
        EXPECT_EQ(node.tasks->size(), before);
    }());
}

TEST(Hysteria2, AStreamOutlivesWhoeverHeldItsSession) {
    Runtime().run([]() -> Task<> {
        Node node;
        auto session = must(co_await ClientSession::log_in(
            co_await node.connect(), {.password = "secret"}, node.client_scope));
        auto stream = must(co_await session->connect(DomainAddress{"a.test", 80}));
        session.reset();
        co_await say_and_shut(stream.get(), "hello");
        EXPECT_EQ(co_await read_all(stream.get()), "echo hello");
    }());
}

TEST(Hysteria2, AnAnswerIsTakenWholeOrNotAtAll) {
    const Buffer answer = connect_answer();
    for (size_t size = 0; size < answer.size(); ++size)
        EXPECT_EQ(must(read_connect_answer(answer.data().first(size))), std::nullopt);
    EXPECT_EQ(must(read_connect_answer(answer.data())), answer.size());
    constexpr uint8_t kLongMessage[] = {0, 0x48, 0x01};
    EXPECT_EQ(read_connect_answer(kLongMessage).error().text(), "invalid message length");
}

TEST(Hysteria2, CutsDatagramsHoweverLittleFitsIn) {
    const Datagram datagram{Buffer::copy_of(as_bytes("four")), DomainAddress{"a.test", 80}};
    const size_t head = pack(1, 1, datagram, 1000).at(0).size() - 4;
    EXPECT_EQ(pack(1, 1, datagram, head + 2).size(), 2u);
    EXPECT_EQ(pack(1, 1, datagram, head - 5).size(), 4u);  // of one byte each
}

}  // namespace
}  // namespace torvale::hysteria2
