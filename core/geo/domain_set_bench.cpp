#include <benchmark/benchmark.h>

#include <random>

#include "geo/domain_set.h"

namespace torvale {
namespace {

// Names of 4 to 14 random letters, a third of them with one more label, under seven endings.
class Names {
  public:
    std::string next() {
        std::string name = label(4 + random_() % 11);
        if (random_() % 3 == 0) name += "." + label(3 + random_() % 6);
        constexpr std::string_view kEndings[] = {".com", ".net", ".org",  ".de",
                                                 ".cn",  ".io",  ".co.uk"};
        return name.append(kEndings[random_() % 7]);
    }

  private:
    std::string label(size_t size) {
        std::string out;
        while (out.size() < size)
            out += static_cast<char>('a' + random_() % 26);
        return out;
    }

    std::mt19937_64 random_{1};
};

constexpr size_t kNames = 500'000;

DomainSet build(const std::vector<std::string>& names) {
    DomainSetBuilder builder;
    for (const std::string& name : names)
        if (!builder.add("+." + name)) std::abort();
    return std::move(builder).build();
}

std::vector<std::string> make_names() {
    Names names;
    std::vector<std::string> out(kNames);
    for (std::string& name : out)
        name = names.next();
    return out;
}

void BM_build_500k_domains(benchmark::State& state) {
    std::vector<std::string> names = make_names();
    size_t memory = 0;
    for (auto _ : state)
        memory = build(names).memory();
    state.counters["bytes_per_key"] = static_cast<double>(memory) / (2 * kNames);
}
BENCHMARK(BM_build_500k_domains)->Unit(benchmark::kMillisecond);

// Half of the names asked for are below one of the set's, half are others.
void BM_look_up_among_500k_domains(benchmark::State& state) {
    std::vector<std::string> names = make_names();
    DomainSet set = build(names);
    Names others;
    std::vector<std::string> asked;
    std::mt19937_64 random(2);
    for (int i = 0; i < 1 << 17; i++)
        asked.push_back(i % 2 ? "www." + names[random() % kNames] : "x" + others.next());
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(set.matches(asked[i++ % asked.size()]));
}
BENCHMARK(BM_look_up_among_500k_domains);

}  // namespace
}  // namespace torvale
