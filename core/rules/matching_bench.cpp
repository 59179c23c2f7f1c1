#include <benchmark/benchmark.h>

#include <random>

#include "base/allocation_count.h"
#include "rules/profile_rules.h"

namespace torvale {
namespace {

using testing::allocations;  // matching must not make any

constexpr size_t kRules = 50'000;

std::string random_name(std::mt19937& random) {
    std::string name;
    for (size_t size = 5 + random() % 10; size > 0; size--)
        name += static_cast<char>('a' + random() % 26);
    return name;
}

// 50,000 rules of which none matches, in five runs.
TextList make_rules() {
    std::mt19937 random(1);
    TextList rules;
    for (std::string_view type : {"DOMAIN", "DOMAIN-SUFFIX", "DOMAIN-KEYWORD", "DOMAIN-WILDCARD"})
        for (size_t i = 0; i < kRules / 5; i++)
            rules.add(std::string(type) + (type == "DOMAIN-WILDCARD" ? ",*." : ",") +
                      random_name(random) + ".com,Proxy" +
                      (type == "DOMAIN-SUFFIX" ? ",extended-matching" : ""));
    for (size_t i = 0; i < kRules / 5; i++)
        rules.add("IP-CIDR,10." + std::to_string(random() % 256) + "." +
                  std::to_string(random() % 256) + ".0/" + std::to_string(16 + random() % 17) +
                  ",Proxy,no-resolve");
    return rules;
}

// As many in 2,500 blocks, as subscriptions write them: names of one service, then its networks.
TextList make_alternating_rules() {
    std::mt19937 random(1);
    TextList rules;
    for (size_t i = 0; i < kRules; i++)
        if (i % 20 < 10)
            rules.add("DOMAIN-SUFFIX," + random_name(random) + ".com,Proxy");
        else
            rules.add("IP-CIDR,10." + std::to_string(random() % 256) + "." +
                      std::to_string(random() % 256) + ".0/24,Proxy,no-resolve");
    return rules;
}

void match(benchmark::State& state, const TextList& lines) {
    RuleSetTable no_sets;
    RuleSources sources{std::make_shared<GeoDatabases>(Home::open("/").value()), &no_sets};
    auto rules = compile_profile_rules(lines, {}, sources).value().programs;

    InboundRequest request{.inbound = std::make_shared<InboundInfo>(),
                           .destination = DomainAddress()};
    std::mt19937 random(2);
    std::vector<std::string> hosts;
    for (int i = 0; i < 1024; i++)
        hosts.push_back("www." + random_name(random) + ".com");
    RuleMatchInput input{
        .request = &request, .destination_ip = IpAddress::parse("192.0.2.1"), .resolved = true};
    auto matcher = rules->start();
    const size_t before = allocations;
    size_t i = 0;
    for (auto _ : state) {
        input.host = hosts[i++ % hosts.size()];
        if (matcher->next(input).index() != 1) std::abort();
        matcher->restart({});
    }
    state.counters["allocations"] = static_cast<double>(allocations - before);
}
void BM_match_50k_rules(benchmark::State& state) {
    match(state, make_rules());
}
BENCHMARK(BM_match_50k_rules);

void BM_match_50k_alternating_rules(benchmark::State& state) {
    match(state, make_alternating_rules());
}
BENCHMARK(BM_match_50k_alternating_rules);

void BM_compile_50k_rules(benchmark::State& state) {
    RuleSetTable no_sets;
    RuleSources sources{std::make_shared<GeoDatabases>(Home::open("/").value()), &no_sets};
    const TextList rules = make_rules();
    for (auto _ : state)
        if (!compile_profile_rules(rules, {}, sources)) std::abort();
}
BENCHMARK(BM_compile_50k_rules)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace torvale
