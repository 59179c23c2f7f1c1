#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "profile/profile.h"

namespace torvale {
namespace {

// Both are sizes that real subscriptions have. The aim is a second for the rules.
void BM_LoadRules(benchmark::State& state) {
    std::string text = "rules:\n";
    for (int i = 0; i < state.range(0); ++i)
        text += fmt::format("- DOMAIN-SUFFIX,host-{}.some-company.example.com,DIRECT\n", i);
    for (auto _ : state) {
        auto profile = load_profile(text);
        if (!profile) state.SkipWithError(profile.error().text().c_str());
    }
}
BENCHMARK(BM_LoadRules)->Arg(200'000)->Unit(benchmark::kMillisecond);

void BM_LoadNodes(benchmark::State& state) {
    std::string text = "proxies:\n";
    for (int i = 0; i < state.range(0); ++i)
        text += fmt::format(
            "- {{name: node {}, type: vless, server: node-{}.example.com, port: 443, udp: true, "
            "uuid: 6a4e5c1c-7a0f-4c55-8d1f-1e2b3c4d5e6f, tls: true, servername: example.com, "
            "client-fingerprint: chrome, network: ws, ws-opts: {{path: /path, headers: {{Host: "
            "example.com}}}}}}\n",
            i, i);
    text += "proxy-groups:\n- {name: all, type: select, include-all: true}\n";
    for (auto _ : state) {
        auto profile = load_profile(text);
        if (!profile) state.SkipWithError(profile.error().text().c_str());
    }
}
BENCHMARK(BM_LoadNodes)->Arg(5'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace torvale
