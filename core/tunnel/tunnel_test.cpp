#include "tunnel/tunnel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "async/race.h"
#include "tunnel/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

const Address kSomewhere = DomainAddress{"a.example", 443};

Task<> echo(std::unique_ptr<Stream> connection) {
    for (;;) {
        const Buffer data = must(co_await connection->read());
        if (data.empty()) break;
        must(co_await connection->write(data.data()));
    }
    must(co_await connection->shutdown());
}

Task<std::string> ask(Stream* connection, std::string text) {
    must(co_await connection->write(as_bytes(text)));
    co_return co_await read_all(connection, text.size());
}

Task<> all_gone(TestTunnel* test) {
    while (!test->tunnel.connections().list().empty())
        co_await sleep(1ms);
}

struct Watcher : ConnectionObserver {
    std::vector<std::string> seen;

    static std::string name(const std::shared_ptr<const ConnectionEntry>& entry) {
        return entry->metadata.destination_text();
    }
    void connection_opened(const std::shared_ptr<const ConnectionEntry>& entry) override {
        seen.push_back("opened " + name(entry));
    }
    void connection_closed(const std::shared_ptr<const ConnectionEntry>& entry) override {
        seen.push_back("closed " + name(entry) + " " + std::to_string(int(entry->end->reason)));
    }
    void connection_failed(const std::shared_ptr<const ConnectionEntry>& entry) override {
        seen.push_back("failed " + name(entry) + " " + entry->failure->message);
    }
    void traffic_changed(std::span<const std::shared_ptr<const ConnectionEntry>> entries) override {
        for (const auto& entry : entries)
            seen.push_back(name(entry) + " " + std::to_string(entry->traffic().upload));
    }
};

class TunnelRoad : public ::testing::TestWithParam<size_t> {};  // worker loops

TEST_P(TunnelRoad, CarriesListsAndCounts) {
    Runtime(GetParam()).run([]() -> Task<> {
        TestTunnel test;
        auto watcher = std::make_shared<Watcher>();
        test.tunnel.connections().observe(watcher);
        test.outbounds->add("PROXY", echo);
        test.outbounds->add("DIRECT", echo, OutboundKind::Direct);
        test.rules->add(RuleMatch{{true, 3, "Domain", "a.example"}, "PROXY"});

        auto client = test.connect(kSomewhere);
        const std::string text(3'000'000, 'x');
        TaskScope(Loop::here(), test.tasks, Token()).spawn(say_and_shut(client.get(), text));
        const size_t first = (co_await read_all(client.get(), 1)).size();
        const auto listed = test.tunnel.connections().list();
        EXPECT_EQ(listed.size(), 1u);
        EXPECT_EQ(listed[0]->decision.rule->index, 3u);
        EXPECT_THAT(listed[0]->decision.route.chain, ElementsAre("PROXY"));
        EXPECT_EQ(first + (co_await read_all(client.get())).size(), text.size());
        co_await all_gone(&test);

        test.rules->rules.clear();  // nothing matches: direct
        client = test.connect(kSomewhere);
        EXPECT_EQ(co_await ask(client.get(), "hello"), "hello");
        client.reset();
        co_await all_gone(&test);

        EXPECT_EQ(listed[0]->traffic(), (TrafficTotals{text.size(), text.size()}));
        EXPECT_EQ(test.tunnel.connections().totals(TrafficScope::Proxied), listed[0]->traffic());
        EXPECT_EQ(test.tunnel.connections().totals(TrafficScope::All),
                  (TrafficTotals{text.size() + 5, text.size() + 5}));
        EXPECT_THAT(watcher->seen, ElementsAre("opened a.example:443", "closed a.example:443 0",
                                               "opened a.example:443", "closed a.example:443 0"));
        co_await test.stop();
    }());
}

TEST_P(TunnelRoad, ClosesOneConnectionAtOnce) {
    Runtime(GetParam()).run([]() -> Task<> {
        TestTunnel test;
        test.outbounds->add("DIRECT", echo);
        auto first = test.connect(kSomewhere);
        auto second = test.connect(kSomewhere);
        EXPECT_EQ(co_await ask(first.get(), "1"), "1");
        EXPECT_EQ(co_await ask(second.get(), "2"), "2");
        test.tunnel.connections().close(test.tunnel.connections().list()[0]->number);
        EXPECT_EQ(must(co_await timeout(1s, first->read())).size(), 0u);
        EXPECT_EQ(co_await ask(second.get(), "3"), "3");
        EXPECT_EQ(test.tunnel.connections().list().size(), 1u);
        co_await test.stop();
        EXPECT_EQ(must(co_await second->read()).size(), 0u);
    }());
}

TEST_P(TunnelRoad, ClosesAllWhileManyAreDialed) {
    Runtime(GetParam()).run([]() -> Task<> {
        TestTunnel test;
        test.outbounds->add("DIRECT", echo);
        for (int i = 0; i < 50; ++i) {
            std::vector<std::unique_ptr<TcpStream>> clients;
            for (int j = 0; j < 20; ++j)
                clients.push_back(test.connect(kSomewhere));
            for (int turn = 0; turn < i % 10; ++turn)
                co_await Yield{};
            test.tunnel.connections().close_all();
            for (auto& client : clients)
                (void)co_await client->read();  // ends, or breaks
        }
        co_await all_gone(&test);
        auto client = test.connect(kSomewhere);
        EXPECT_EQ(co_await ask(client.get(), "still there"), "still there");
        client.reset();
        co_await test.stop();
    }());
}

INSTANTIATE_TEST_SUITE_P(Workers, TunnelRoad, ::testing::Values(0, 3));

TEST(Tunnel, KeepsEachConnectionOnItsSnapshot) {
    Runtime().run([]() -> Task<> {
        TestTunnel test;
        auto& before = test.outbounds->add("DIRECT", echo);
        auto first = test.connect(kSomewhere);
        EXPECT_EQ(co_await ask(first.get(), "1"), "1");

        auto next = std::make_shared<RuntimeSnapshot>(*test.snapshot);
        const auto outbounds = std::make_shared<FakeOutbounds>();
        auto& after = outbounds->add("DIRECT", echo);
        next->outbounds = outbounds;
        test.tunnel.install(next);
        const std::weak_ptr<RuntimeSnapshot> old = test.snapshot;
        test.snapshot.reset();

        auto second = test.connect(kSomewhere);
        EXPECT_EQ(co_await ask(second.get(), "2"), "2");
        EXPECT_EQ(co_await ask(first.get(), "3"), "3");
        EXPECT_EQ(before.dialed.size(), 1u);
        EXPECT_EQ(after.dialed.size(), 1u);
        EXPECT_FALSE(old.expired());
        first.reset();
        while (!old.expired())
            co_await sleep(1ms);
        co_await test.stop();
    }());
}

TEST(Tunnel, AdmitsAsToldAndReportsFailures) {
    Runtime().run([]() -> Task<> {
        TestTunnel test;
        auto watcher = std::make_shared<Watcher>();
        test.tunnel.connections().observe(watcher);
        auto& direct = test.outbounds->add("DIRECT", echo);
        test.tunnel.admit(Admission::Inner);
        EXPECT_EQ(must(co_await test.connect(kSomewhere)->read()).size(), 0u);
        auto inner = test.connect(kSomewhere, InboundKind::Inner);
        EXPECT_EQ(co_await ask(inner.get(), "1"), "1");
        inner.reset();
        co_await all_gone(&test);
        test.tunnel.admit(Admission::All);
        direct.error = Error(ErrorKind::ConnectionRefused);
        EXPECT_EQ(must(co_await test.connect(kSomewhere)->read()).size(), 0u);
        EXPECT_THAT(watcher->seen, ElementsAre("opened a.example:443", "closed a.example:443 0",
                                               "failed a.example:443 " + direct.error->text()));
        co_await test.stop();
    }());
}

}  // namespace
}  // namespace torvale
