#include "proxy/socks5/relay.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "proxy/socks5/server.h"
#include "server/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using namespace testing;
using ::testing::ElementsAre;

TEST(SocksUdp, AdmitsOnlyAddressesThatTheClientMaySpeakFor) {
    GeneralSettings open, closed;
    open.lan_allowed_ips =
        closed.lan_allowed_ips = {*IpNetwork::parse("0.0.0.0/0"), *IpNetwork::parse("::/0")};
    open.lan_disallowed_ips = {*IpNetwork::parse("10.9.0.0/16")};
    closed.authentication = {{"ann", "pw"}};
    closed.skip_auth_prefixes = {*IpNetwork::parse("10.1.0.0/16")};
    const AccessPolicy anyone(open, {}), users(closed, {});

    const Identity nobody, ann{"ann"}, host{"", true};
    struct Case {
        const AccessPolicy* access;
        const char* peer;
        const char* declared;
        const char* source;  // or the reply
        Identity identity;
    };
    const Case cases[] = {
        {&anyone, "10.1.0.1", "0.0.0.0:0", "10.1.0.1:0", nobody},
        {&anyone, "10.1.0.1", "[::]:70", "10.1.0.1:70", nobody},
        {&anyone, "10.1.0.1", "10.1.0.1:5000", "10.1.0.1:5000", nobody},
        {&anyone, "10.1.0.1", "10.1.0.2:5000", "10.1.0.2:5000", nobody},
        {&anyone, "10.1.0.1", "10.9.0.2:5000", "2", nobody},
        {&anyone, "10.1.0.1", "a.example:5000", "8", nobody},
        {&anyone, "10.1.0.1", "[2001:db8::1]:5000", "8", nobody},
        {&anyone, "10.1.0.1", "224.0.0.1:0", "2", nobody},
        {&anyone, "10.1.0.1", "255.255.255.255:0", "2", nobody},
        {&anyone, "127.0.0.1", "[::1]:0", "127.0.0.1:0", nobody},
        {&anyone, "127.0.0.1", "[::1]:5", "8", nobody},
        {&anyone, "10.1.0.1", "[::1]:0", "8", nobody},
        {&users, "10.1.0.1", "10.1.0.2:0", "10.1.0.2:0", nobody},
        {&users, "10.1.0.1", "10.2.0.2:0", "2", nobody},
        {&users, "10.1.0.1", "10.2.0.2:0", "10.2.0.2:0", ann},
        {&users, "127.0.0.1", "10.1.0.2:0", "2", host},
        {&users, "127.0.0.1", "127.0.0.2:0", "127.0.0.2:0", host},
        {nullptr, "10.1.0.1", "10.9.0.2:0", "10.9.0.2:0", nobody},
    };
    for (const auto& [access, peer, declared, expected, identity] : cases) {
        const std::string_view text = declared;
        const size_t colon = text.rfind(':');
        const auto admitted = admit_datagrams(
            {.control = {{*IpAddress::parse(peer), 9}, {*IpAddress::parse("10.0.0.1"), 1080}},
             .declared = Address::from_host_port(text.substr(0, colon),
                                                 uint16_t(atoi(declared + colon + 1))),
             .identity = identity,
             .has_logged_in = !identity.user.empty()},
            access);
        const std::string outcome = admitted ? SocketAddress{admitted->ip, admitted->port}.text()
                                             : std::to_string(int(admitted.error()));
        EXPECT_EQ(outcome, expected) << peer << " " << declared;
    }
}

TEST(SocksUdp, RelaysForOneClientWhileItsConnectionIsOpen) {
    Runtime().run([]() -> Task<> {
        Fixture fixture(serve_socks);
        auto control = fixture.connect("::1");
        must(co_await control->write(as_bytes("\5\1\0"s + "\5\3\0\1\0\0\0\0\0\0"s)));
        const std::string reply = co_await read_all(control.get(), 24);
        EXPECT_EQ(reply.substr(0, 6), "\5\0\5\0\0\4"s);
        const Bytes port = as_bytes(reply).last(2);
        const SocketAddress relay{*IpAddress::parse("::1"), uint16_t(port[0] << 8 | port[1])};

        const auto client = must(UdpSocket::open({relay.ip, 0}));
        const auto stranger = must(UdpSocket::open({relay.ip, 0}));
        const auto send = [&](UdpSocket& from, std::string_view text) -> Task<Result<>> {
            DatagramBatch batch;
            batch.push_back({Buffer::copy_of(as_bytes(text)), relay});
            return from.send(std::move(batch));
        };
        const std::string to_ip = "\0\0\0\1\1\2\3\4\0\x35"s, to_name = "\0\0\0\3\4a.b.\0\x35"s;
        for (const std::string& text : {
                 "\0\0\1"s + to_ip.substr(3) + "fragment",
                 "\0\1\0"s + to_ip.substr(3) + "reserved",
                 to_ip.substr(0, 9),
                 "\0\0\0\7"s + to_ip.substr(4) + "type",
                 "\0\0\0\3\x20"s + "short",
                 "\0\0\0\3\2..\0\1"s + "nameless",
                 to_ip + "one",
                 to_name + "two",
                 to_ip,
             })
            must(co_await send(*client, text));
        std::vector<std::string> heard;
        while (heard.size() < 3)
            for (const Datagram& answer : must(co_await client->receive()))
                heard.emplace_back(as_text(answer.data.data()));
        EXPECT_THAT(heard, ElementsAre(to_ip + "one", "\0\0\0\3\3a.b\0\x35"s + "two", to_ip));
        must(co_await send(*stranger, to_ip + "three"));
        must(co_await send(*client, to_ip + "four"));
        must(co_await client->receive());
        EXPECT_THAT(fixture.tunnel->seen,
                    ElementsAre("datagrams  1.2.3.4:53 one", "datagrams  a.b:53 two",
                                "datagrams  1.2.3.4:53 ", "datagrams  1.2.3.4:53 four"));

        const UdpClient& known = fixture.tunnel->last_client;
        EXPECT_EQ(known.source, client->local_address());
        control.reset();
        co_await known.association->closed.wait();
        const auto late = co_await known.replies->send({});
        EXPECT_EQ(late.error().kind, ErrorKind::BrokenPipe);
    }());
}

TEST(SocksUdp, EndsWhenNothingMovesForFiveMinutes) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Fixture fixture(serve_socks);
        const auto control = fixture.connect("::1");
        must(co_await control->write(as_bytes("\5\1\0"s + "\5\3\0\1\0\0\0\0\0\0"s)));
        EXPECT_EQ((co_await read_all(control.get(), 24)).size(), 24u);
        const auto start = Clock::now();
        (void)co_await control->read();
        EXPECT_EQ(Clock::now() - start, 300s);
    }());
}

}  // namespace
}  // namespace torvale
