/*
 * Times building an index of ten thousand rules, finding the rules of a URL in it, and asking a
 * host matcher about a host that none of as many entries covers. The lookups prepare their tables
 * before the timed loop, abort on a wrong answer, and report the allocations made per iteration.
 */
#include <benchmark/benchmark.h>

#include "base/allocation_count.h"
#include "mitm/match/host_matcher.h"
#include "mitm/match/rule_index.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

using torvale::testing::allocations;  // looking up what no rule concerns must not make any

constexpr int kRules = 10'000;

RuleIndex make_rules() {
    RuleLists lists;
    for (int i = 0; i < kRules; ++i) {
        // For i = 77 the pattern fits api1.ads77.com but not api1.ads777.com, since the escaped
        // dot has to follow the number, so a URL meets one rule at most.
        const std::string line = "^https?:\\/\\/api\\d*\\.ads" + std::to_string(i) +
                                 "\\.com\\/v\\d\\/banner\\? _ reject";
        lists.url_rewrites.push_back({*read_url_rewrite(line), {}});
    }
    return RuleIndex(std::move(lists));
}

void BM_build_10k_rules(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(make_rules());
}
BENCHMARK(BM_build_10k_rules)->Unit(benchmark::kMillisecond);

void find(benchmark::State& state, std::string_view url, size_t rules) {
    const RuleIndex index = make_rules();
    // Read after the index is built, so that building it stays out of the count.
    const size_t before = allocations;
    for (auto _ : state)
        if (index.find(Phase::Request, url).url_rewrites.size() != rules) std::abort();
    state.counters["allocations"] = double(allocations - before) / double(state.iterations());
}
BENCHMARK_CAPTURE(find, none, "https://www.example.com/a/path/of/usual/length?with=a&query=too", 0);
BENCHMARK_CAPTURE(find, one, "https://api1.ads77.com/v2/banner?with=a&query=too", 1);

void BM_judge_host(benchmark::State& state) {
    std::string list;
    for (int i = 0; i < kRules; ++i)
        list += (i % 2 ? ",*.ads" : ",api?.ads") + std::to_string(i) + ".com";
    const HostMatcher matcher(read_host_list(list).patterns);
    const size_t before = allocations;
    // Entries without a port include 443, so may_include cannot settle this and judge has to run.
    for (auto _ : state)
        if (matcher.includes("www.some.example.com", 443)) std::abort();
    state.counters["allocations"] = double(allocations - before) / double(state.iterations());
}
BENCHMARK(BM_judge_host);

}  // namespace
}  // namespace torvale::mitm
