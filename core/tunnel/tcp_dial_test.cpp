#include "tunnel/tcp_dial.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "log/log_watch.h"
#include "tunnel/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using ::testing::ElementsAre;
using ::testing::EndsWith;

Task<> hang_up(std::unique_ptr<Stream>) {
    co_return;
}

Task<> say_hello(std::unique_ptr<Stream> connection) {
    co_await say_and_shut(connection.get(), "hello");
}

const IpAddress kIp = *IpAddress::parse("192.0.2.1");

// Routes to the target and dials. The result is the chain that led to a connection, or the error.
Task<std::string> dial_to(TestTunnel* test, Address to, std::string target) {
    InboundInfo inbound{.kind = InboundKind::Socks5, .special_proxy = std::move(target)};
    const ConnectionStart start{test->snapshot, test->tunnel.connections().shared_from_this()};
    const auto entry = std::make_shared<ConnectionEntry>(
        InboundRequest{.inbound = std::make_shared<const InboundInfo>(std::move(inbound)),
                       .destination = std::move(to)});
    const auto upstream = co_await dial_upstream(&start, entry, nullptr);
    co_return upstream ? entry->decision.route.chain.front() : upstream.error().text();
}

TEST(Dialer, TriesOtherMembersAndReportsEach) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        TestTunnel test;
        const Address to = DomainAddress{"a.example", 443};
        auto& late = test.outbounds->add("late", hang_up);
        late.delay = 1h;
        auto& route = std::get<Route>(test.outbounds->targets["late"]);
        route.may_retry = true;
        route.patience = 300ms;
        const auto broken = std::make_shared<FakeOutbound>("broken", hang_up);
        broken->error = Error(ErrorKind::ConnectionRefused);
        const auto good = std::make_shared<FakeOutbound>("good", hang_up);
        test.outbounds->next = {broken, good};

        // What only took longer than usual is reported last, when it is clear that others did well.
        const auto start = Clock::now();
        EXPECT_EQ(co_await dial_to(&test, to, "late"), "good");
        EXPECT_EQ(Clock::now() - start, 300ms);
        EXPECT_THAT(test.outbounds->reports,
                    ElementsAre("broken connection refused 0", "late timed out 300 overtaken",
                                "good connected"));

        test.outbounds->reports.clear();
        test.outbounds->next = {broken, broken, broken, broken, good};
        EXPECT_EQ(co_await dial_to(&test, to, "late"), "connection refused");  // five are enough
        EXPECT_EQ(test.outbounds->reports.size(), 5u);
        EXPECT_EQ(test.outbounds->reports.back(), "late timed out 300");
    }());
}

TEST(Dialer, TellsWhichNodeFailedAndOnceOfAShortage) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        TestTunnel test;
        auto& node = test.outbounds->add("A", hang_up);
        node.info.server = "node.example:1";
        LogWatch log(LogLevel::Warning, LogWatch::Scope::Forced);
        node.error = Error(ErrorKind::ConnectionRefused);
        (void)co_await dial_to(&test, DomainAddress{"a.example", 443}, "A");
        EXPECT_THAT(log.take().lines.at(0).text,
                    EndsWith("a.example:443 error: A at node.example:1: connection refused"));
        node.error = Error(ErrorKind::OutOfResources);
        for (int i = 0; i < 3; ++i)
            (void)co_await dial_to(&test, DomainAddress{"a.example", 443}, "A");
        EXPECT_EQ(log.take().lines.size(), 1u);
    }());
}

TEST(Dialer, GivesUpAfterFiveSeconds) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        TestTunnel test;
        test.outbounds->add("A", hang_up).delay = 1h;
        const auto start = Clock::now();
        EXPECT_EQ(co_await dial_to(&test, DomainAddress{"a.example", 443}, "A"), "timed out");
        EXPECT_EQ(Clock::now() - start, 5s);
        EXPECT_THAT(test.outbounds->reports, ElementsAre("A timed out 5000"));
    }());
}

TEST(Dialer, DialsWhatTheHostsSay) {
    Runtime().run([]() -> Task<> {
        TestTunnel test;
        auto& node = test.outbounds->add("A", hang_up);
        test.dns->hosts["a.example"] = {"a.example", {{kIp}}};
        test.dns->hosts["fake.example"] = {"fake.example", {{*IpAddress::parse("198.18.0.1")}}};
        test.dns->fake_ips[*IpAddress::parse("198.18.0.1")] = "x";
        for (const char* host : {"a.example", "fake.example", "b.example"})
            EXPECT_EQ(co_await dial_to(&test, DomainAddress{host, 1}, "A"), "A");
        EXPECT_THAT(node.dialed, ElementsAre(Address(SocketAddress{kIp, 1}),
                                             Address(DomainAddress{"fake.example", 1}),
                                             Address(DomainAddress{"b.example", 1})));
    }());
}

// A script that finds a name may ask a server of that name itself.
TEST(CoreDial, ResolvesForScriptsWithoutScripts) {
    Runtime().run([]() -> Task<> {
        TestTunnel test;
        const auto plain = std::make_shared<FakeResolver>();
        plain->names["a.example"] = {{kIp}, {}};
        test.snapshot->scriptless_resolver = plain;
        test.rules->add(NeedResolve{});
        test.outbounds->add("DIRECT", hang_up, OutboundKind::Direct);
        const Address to = DomainAddress{"a.example", 80};
        EXPECT_TRUE(co_await test.tunnel.dial_tcp({.to = to, .for_script = true}));
        EXPECT_THAT(plain->asked, ElementsAre("a.example"));
        EXPECT_TRUE(test.dns->names->asked.empty());
    }());
}

// Name servers and the like: their names must not lead back to the DNS that needs them.
TEST(CoreDial, ResolvesAsAskedAndIsListed) {
    Runtime().run([]() -> Task<> {
        TestTunnel test;
        const auto own = std::make_shared<FakeResolver>();
        own->names["dns.example"] = {{kIp}, {}};
        auto& direct = test.outbounds->add("DIRECT", say_hello, OutboundKind::Direct);
        auto& proxy = test.outbounds->add("PROXY", say_hello);
        const Address to = DomainAddress{"dns.example", 53};

        auto by_rules = must(co_await test.tunnel.dial_tcp({.to = to, .resolver = own}));
        EXPECT_THAT(by_rules.chain, ElementsAre("DIRECT"));
        EXPECT_EQ(co_await read_all(by_rules.stream.get()), "hello");
        const auto listed = test.tunnel.connections().list();
        EXPECT_EQ(listed.at(0)->metadata.source_text(), "torvale");
        EXPECT_EQ(listed.at(0)->traffic().download, 5u);

        auto fixed =
            must(co_await test.tunnel.dial_tcp({.to = to, .through = "PROXY", .resolver = own}));
        EXPECT_THAT(direct.dialed, ElementsAre(Address(SocketAddress{kIp, 53})));
        EXPECT_THAT(proxy.dialed, ElementsAre(to));
        EXPECT_THAT(own->asked, ElementsAre("dns.example"));
        EXPECT_TRUE(test.dns->names->asked.empty());

        test.tunnel.connections().close_all();
        EXPECT_EQ((co_await fixed.stream->read()).error().kind, ErrorKind::ConnectionReset);
        fixed.stream.reset();
        by_rules.stream.reset();
        EXPECT_TRUE(test.tunnel.connections().list().empty());

        test.tunnel.admit(Admission::None);
        EXPECT_FALSE(test.tunnel.has_outbound("PROXY"));
        EXPECT_EQ((co_await test.tunnel.dial_tcp({.to = to})).error().text(),
                  "the core is not running");
    }());
}

TEST(CoreDial, OpensUdpToWhereTheHostsSay) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        TestTunnel test;
        auto& node = test.outbounds->add("A", hang_up);
        test.dns->hosts["dns.example"] = {"dns.example", {{kIp}}};
        const Address to = DomainAddress{"dns.example", 53};
        {
            auto session = must(co_await test.tunnel.open_udp({.to = to, .through = "A"}));
            DatagramBatch batch;
            batch.push_back({Buffer::copy_of(as_bytes("query")), to});
            must(co_await session->send(std::move(batch)));
            const DatagramBatch answers = must(co_await session->receive());
            EXPECT_EQ(answers.at(0).peer, Address(SocketAddress{kIp, 53}));
            const auto listed = test.tunnel.connections().list();
            EXPECT_EQ(listed.at(0)->traffic(), (TrafficTotals{5, 5}));
        }
        EXPECT_TRUE(test.tunnel.connections().list().empty());
        node.delay = 1h;
        const auto start = Clock::now();
        EXPECT_EQ((co_await test.tunnel.open_udp({.to = to, .through = "A"})).error().kind,
                  ErrorKind::TimedOut);
        EXPECT_EQ(Clock::now() - start, 5s);
        EXPECT_THAT(test.outbounds->reports,
                    ElementsAre("A " + Error(ErrorKind::TimedOut).text() + " 5000"));
    }());
}

}  // namespace
}  // namespace torvale
