#include "connect/latency.h"

#include <gmock/gmock.h>

#include "async/runtime.h"

namespace torvale {
namespace {

// The lambdas stand as long as the tests in which they run.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)

using namespace std::chrono_literals;
using enum Latency::Outcome;

std::vector<NodeInfo> nodes(std::initializer_list<const char*> codes) {
    std::vector<NodeInfo> all;
    for (const char* code : codes)
        all.push_back({.code = code, .addresses = {code}});
    return all;
}

TEST(LatencyTester, MeasuresFourAtATime) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        int running = 0, most = 0;
        LatencyTester tester([&](std::string address) -> Task<Result<int>> {
            most = std::max(most, ++running);
            co_await sleep(address == "silent" ? 1h : 1s);
            --running;
            if (address == "broken") co_return fail(ErrorKind::Other);
            co_return address == "late" ? -1 : address == "odd" ? 0 : 30;
        });
        tester.test(nodes({"a", "b", "silent", "broken", "late", "odd", "c"}));
        EXPECT_EQ(tester.testing->size(), 7);
        tester.test_missing(nodes({"d"}));
        co_await sleep(9s);
        EXPECT_EQ(most, 4);
        EXPECT_TRUE(tester.testing->empty());
        EXPECT_EQ(tester.results->at("c"), (Latency{Measured, 30ms}));
        EXPECT_EQ(tester.results->at("silent").outcome, TimedOut);
        EXPECT_EQ(tester.results->at("late").outcome, TimedOut);
        EXPECT_EQ(tester.results->at("broken").outcome, Failed);
        EXPECT_EQ(tester.results->at("odd").outcome, Failed);
        EXPECT_FALSE(tester.results->contains("d"));

        // What is tested anew has no results of the test before.
        tester.test(nodes({"d"}));
        tester.test(nodes({"e"}));
        co_await sleep(2s);
        EXPECT_FALSE(tester.results->contains("d"));
        EXPECT_TRUE(tester.results->contains("e"));
    }());
}

// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

}  // namespace
}  // namespace torvale
