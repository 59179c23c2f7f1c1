#include <benchmark/benchmark.h>

#include "base/allocation_count.h"
#include "group/profile_outbounds.h"
#include "outbound/testing.h"

namespace torvale {
namespace {

constexpr size_t kNodes = 5000;

std::shared_ptr<ProfileOutbounds> build() {
    OutboundPlan plan;
    for (size_t i = 0; i < kNodes; ++i) {
        NodeConfig node;
        node.name = "node " + std::to_string(i);
        node.kind = OutboundKind::Direct;
        plan.nodes.push_back(std::move(node));
    }
    for (const auto kind : {GroupConfig::Kind::Select, GroupConfig::Kind::UrlTest,
                            GroupConfig::Kind::LoadBalance, GroupConfig::Kind::Smart}) {
        GroupConfig group{.name = std::string(name_of(kind)), .kind = kind};
        for (const NodeConfig& node : plan.nodes)
            group.proxies.push_back(node.name);
        plan.groups.push_back(std::move(group));
    }
    return ProfileOutbounds::build(std::move(plan), {.nodes = testing::plain_supplies()}).value();
}

void BM_build_5000_nodes_in_4_groups(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(build());
}
BENCHMARK(BM_build_5000_nodes_in_4_groups)->Unit(benchmark::kMillisecond);

void look_up(benchmark::State& state, const char* target) {
    const auto outbounds = build();
    const FlowKey flow{.host = "www.example.com"};
    const size_t before = testing::allocations;
    for (auto _ : state)
        benchmark::DoNotOptimize(outbounds->resolve(target, flow, OutboundRegistry::Use::Peek));
    state.counters["allocations"] =
        double(testing::allocations - before) / double(state.iterations());
}
BENCHMARK_CAPTURE(look_up, node, "node 4321");
BENCHMARK_CAPTURE(look_up, Selector, "Selector");
BENCHMARK_CAPTURE(look_up, URLTest, "URLTest");
BENCHMARK_CAPTURE(look_up, LoadBalance, "LoadBalance");
BENCHMARK_CAPTURE(look_up, Smart, "Smart");

}  // namespace
}  // namespace torvale
