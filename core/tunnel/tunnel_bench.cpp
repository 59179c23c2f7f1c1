// What the tunnel costs for each new connection, beside the bare relay: a client says a TLS hello,
// hears one answer and leaves. The time is that of the whole process, both ends included.
#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include "net/relay.h"
#include "rules/profile_rules.h"
#include "tunnel/sniffer.h"
#include "tunnel/testing.h"

namespace torvale {
namespace {

using namespace testing;

Task<> answer(std::unique_ptr<Stream> connection) {
    (void)must(co_await connection->read());
    co_await say_and_shut(connection.get(), "hello");
}

Task<> talk(std::unique_ptr<Stream> client) {
    static const std::string hello = client_hello("www.wanted.example");
    must(co_await client->write(as_bytes(hello)));
    (void)co_await read_all(client.get());
}

struct NoCount final : TrafficSink {
    void add_upload(uint64_t) override {}
    void add_download(uint64_t) override {}
};

void bare_relay(benchmark::State& state) {
    Runtime().run([](benchmark::State* state) -> Task<> {
        for (auto _ : *state) {
            auto [client, near] = socket_pair();
            auto [remote, server] = socket_pair();
            const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
            scope.spawn(answer(std::move(server)));
            scope.spawn([](std::unique_ptr<Stream> a, std::unique_ptr<Stream> b) -> Task<> {
                (void)co_await relay_bidirectional(std::move(a), std::move(b),
                                                   std::make_shared<NoCount>(), Token());
            }(std::move(near), std::move(remote)));
            co_await talk(std::move(client));
        }
    }(&state));
}
BENCHMARK(bare_relay)->MeasureProcessCPUTime();

// A connection to an address, whose name is found in the client's hello and decided on by the last
// of so many rules.
void tunnel(benchmark::State& state) {
    TextList lines;
    for (int64_t i = 1; i < state.range(0); ++i)
        lines.add(fmt::format("{},host-{}.example,DIRECT", i % 4 ? "DOMAIN-SUFFIX" : "DOMAIN", i));
    lines.add("DOMAIN-KEYWORD,wanted,PROXY");
    const RuleSetTable no_sets;
    const auto rules = must(compile_profile_rules(
        lines, {}, {std::make_shared<GeoDatabases>(must(Home::open("/"))), &no_sets}));

    Runtime().run([](benchmark::State* state, std::shared_ptr<RuleProgramSet> rules) -> Task<> {
        TestTunnel test;
        test.make_pair = socket_pair;
        test.outbounds->add("PROXY", answer).make_pair = socket_pair;
        test.outbounds->add("DIRECT", answer);
        test.snapshot->rules = std::move(rules);
        test.snapshot->sniffer = std::make_shared<Sniffer>(
            SniffSettings{.tls = {{{{443, 443}}}}, .parse_pure_ip = true});
        for (auto _ : *state)
            co_await talk(test.connect(SocketAddress{*IpAddress::parse("192.0.2.1"), 443}));
        if (!test.outbounds->reports.back().starts_with("PROXY")) state->SkipWithError("wrong way");
        state->SetItemsProcessed(state->iterations());
        co_await test.stop();
    }(&state, rules.programs));
}
BENCHMARK(tunnel)->Arg(1)->Arg(50'000)->MeasureProcessCPUTime();

}  // namespace
}  // namespace torvale
