#include "proxy/socks5/client.h"

#include <gtest/gtest.h>

#include "dial/refusal.h"
#include "net/testing.h"
#include "net/udp_socket.h"
#include "outbound/testing.h"
#include "proxy/socks5/node.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using namespace testing;

const std::string kGranted = "\5\0\0\1\0\0\0\0\0\0"s;

struct Server {
    std::shared_ptr<ScriptedServers> sockets = std::make_shared<ScriptedServers>();
    std::shared_ptr<DialServices> services = std::make_shared<DialServices>();
    Socks5Options options;

    Server() {
        services->sockets = sockets;
        options.server = {"127.0.0.1", 1080};
    }

    std::shared_ptr<Outbound> client() const {
        return must(build_socks5({.name = "node",
                                  .kind = {"Socks5"},
                                  .udp = true,
                                  .options = std::make_shared<Socks5Options>(options)},
                                 plain_supplies()));
    }

    // What the client reads first, or the error.
    Task<std::string> dial(std::string answers, Address to) {
        sockets->says = std::move(answers);
        const auto stream = co_await client()->dial_tcp({services}, std::move(to));
        if (!stream) co_return stream.error().text();
        co_return std::string(as_text(must(co_await (*stream)->read()).data()));
    }
};

TEST(Socks5Client, ConnectsWithAndWithoutALogin) {
    Runtime().run([]() -> Task<> {
        Server server;
        const Address ip = Address::from_host_port("1.2.3.4", 80);
        EXPECT_EQ(co_await server.dial("\5\0"s + kGranted + "hello", ip), "hello");
        EXPECT_EQ(co_await server.sockets->heard(), "\5\1\0\5\1\0\1\1\2\3\4\0\x50"s);

        server.options.username = "u";
        const std::string name(255, 'a');
        const std::string bound_to_name = "\5\0\0\3\4name\0\1"s;
        EXPECT_EQ(
            co_await server.dial("\5\2\t\0"s + bound_to_name + "hello", DomainAddress{name, 80}),
            "hello");
        EXPECT_EQ(co_await server.sockets->heard(),
                  "\5\2\0\2\1\1u\0\5\1\0\3\xff"s + name + "\0\x50"s);
        EXPECT_EQ(co_await server.dial("\5\0"s + kGranted + "hello", ip), "hello");
    }());
}

TEST(Socks5Client, SaysWhyThereIsNoConnection) {
    Runtime().run([]() -> Task<> {
        Server server;
        const std::pair<std::string, const char*> cases[] = {
            {"\4\0"s, "SOCKS version error"},
            {"\5\xff"s, "SOCKS5 no acceptable authentication method"},
            {"\5\2"s, "SOCKS5 no acceptable authentication method"},
            {"\5\0\4\0\0"s, "SOCKS version error"},
            {"\5\0\5\5\0\1"s, "SOCKS5 request failed, reply code 5"},
        };
        const Address to = DomainAddress{"a.test", 443};
        for (const auto& [answers, error] : cases)
            EXPECT_EQ(co_await server.dial(answers, to), error);
        const auto refused = co_await server.client()->dial_tcp({server.services}, to);
        EXPECT_TRUE(refused.error().find<DialRefusal>());

        server.options.username = std::string(256, 'u');
        EXPECT_EQ(co_await server.dial("\5\2"s, to), "username too long");
        server.options.username = "u";
        EXPECT_EQ(co_await server.dial("\5\2\1\1"s, to), "SOCKS5 authentication failed");
    }());
}

TEST(Socks5Client, CarriesDatagramsWhileTheServerKeepsItsConnection) {
    Runtime().run([]() -> Task<> {
        Server server;
        const SocketAddress loopback{*IpAddress::parse("127.0.0.1"), 0};
        const auto relay = must(UdpSocket::open(loopback));
        const auto stranger = must(UdpSocket::open(loopback));
        const uint16_t port = relay->local_address().port;
        server.sockets->says = "\5\0"s + kGranted.substr(0, 8) + char(port >> 8) + char(port);
        const Address to = DomainAddress{"a.test", 53};
        const auto session = must(co_await server.client()->open_udp({server.services}, to));

        const auto one = [](std::string text, Address peer) {
            DatagramBatch batch;
            batch.push_back({Buffer::copy_of(as_bytes(text)), std::move(peer)});
            return batch;
        };
        must(co_await session->send(one("ask", to)));
        const DatagramBatch asked = must(co_await timeout(10s, relay->receive()));
        EXPECT_EQ(as_text(asked[0].data.data()), "\0\0\0\3\6a.test\0\x35"s + "ask");

        const Address client = asked[0].peer;
        const std::string from = "\1\1\2\3\4\0\x35"s;
        must(co_await stranger->send(one("\0\0\0"s + from + "forged", client)));
        for (const std::string& bad : {"\0\0\0\1"s, "\0\0\1"s + from, "\0\0\0\2bad type"s})
            must(co_await relay->send(one(bad, client)));
        must(co_await relay->send(one("\0\0\0"s + from + "answer", client)));
        const DatagramBatch answer = must(co_await timeout(10s, session->receive()));
        EXPECT_EQ(as_text(answer[0].data.data()), "answer");
        EXPECT_EQ(answer[0].peer, Address::from_host_port("1.2.3.4", 53));

        server.sockets->ends.clear();
        EXPECT_EQ((co_await timeout(10s, session->receive())).error().kind, ErrorKind::BrokenPipe);
        EXPECT_EQ((co_await session->send(one("late", to))).error().kind, ErrorKind::BrokenPipe);
    }());
}

}  // namespace
}  // namespace torvale
