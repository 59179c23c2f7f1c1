#include <benchmark/benchmark.h>

#include "ipc/connections.h"

namespace torvale::ipc {
namespace {

constexpr size_t kConnections = 10'000;

ConnectionSnapshot make_snapshot() {
    ConnectionInfo info{.id = 123456, .start = 1'700'000'000'123};
    info.source_ip = "192.168.1.20";
    info.source_port = 50123;
    info.destination_ip = "203.0.113.7";
    info.destination_port = 443;
    info.host = "www.example.com";
    info.inbound_type = "Socks5";
    info.inbound_ip = "127.0.0.1";
    info.inbound_port = 7890;
    info.inbound_name = "mixed";
    info.dns_mode = DnsMode::Normal;
    info.uid = 1000;
    info.process = "firefox";
    info.process_path = "/usr/lib/firefox/firefox";
    info.chains = {"node-1", "auto", "proxy"};
    info.rule = "DOMAIN-SUFFIX";
    info.rule_payload = "example.com";
    info.upload = 12345;
    info.download = 987654;
    info.timing = ConnectionTiming{.accepted = 1'700'000'000'123, .routed = 200, .connected = 9000};
    return {std::vector(kConnections, info)};
}

// A second in which every connection moved bytes.
ConnectionDelta make_counters() {
    ConnectionDelta delta;
    for (size_t i = 0; i < kConnections; ++i)
        delta.counters.push_back({123456 + i, 12345, 987654});
    return delta;
}

template <class T>
void write(benchmark::State& state, T (*make)()) {
    const T value = make();
    std::string text;
    for (auto _ : state) {
        text.clear();
        json::write(text, value);
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK_CAPTURE(write, snapshot, make_snapshot)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(write, counters, make_counters)->Unit(benchmark::kMillisecond);

void read(benchmark::State& state) {
    const std::string text = json::write(make_snapshot());
    for (auto _ : state)
        benchmark::DoNotOptimize(json::read<ConnectionSnapshot>(text));
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(read)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace torvale::ipc
