#include "connect/latency.h"

#include <utility>

#include "async/race.h"
#include "async/task_set.h"

namespace torvale {
namespace {

constexpr size_t kAtATime = 4;
constexpr auto kLimit = std::chrono::seconds(8);

}  // namespace

void LatencyTester::test(const std::vector<NodeInfo>& nodes) {
    std::set<std::string> codes;
    for (const NodeInfo& node : nodes)
        codes.insert(node.code);
    testing = std::move(codes);
    running_.start(run(nodes));
}

void LatencyTester::test_missing(const std::vector<NodeInfo>& nodes) {
    if (!testing->empty()) return;
    std::vector<NodeInfo> missing = nodes;
    std::erase_if(missing, [&](const NodeInfo& node) { return results->contains(node.code); });
    if (!missing.empty()) test(missing);
}

Task<> LatencyTester::run(std::vector<NodeInfo> nodes) {
    std::deque<NodeInfo> left(nodes.begin(), nodes.end());
    TaskSet<std::monostate> workers;
    for (size_t i = 0; i < std::min(kAtATime, nodes.size()); ++i)
        workers.start(work(&left));
    while (workers.is_owed())
        (void)co_await workers.next();
}

Task<std::monostate> LatencyTester::work(std::deque<NodeInfo>* left) {
    while (!left->empty()) {
        const NodeInfo node = std::move(left->front());
        left->pop_front();
        const Latency latency = co_await measure(node.addresses.front());
        results.edit([&](auto& all) { all[node.code] = latency; });
        testing.edit([&](auto& codes) { codes.erase(node.code); });
    }
    co_return std::monostate();
}

Task<Latency> LatencyTester::measure(std::string address) {
    using enum Latency::Outcome;
    const auto answer = co_await timeout(kLimit, ping_(std::move(address)));
    if (!answer) co_return Latency{answer.error().kind == ErrorKind::TimedOut ? TimedOut : Failed};
    if (*answer >= 1) co_return Latency{Measured, std::chrono::milliseconds(*answer)};
    co_return Latency{*answer == -1 ? TimedOut : Failed};
}

}  // namespace torvale
