#include "engine/memory_judge.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

using namespace std::chrono_literals;
using enum PressureLevel;

constexpr uint64_t kMiB = 1 << 20;

TEST(MemoryJudge, LevelsFollowWhatIsLeft) {
    struct Case {
        WatchdogSettings settings;
        std::optional<uint64_t> usage, available;
        PressureLevel level, after_triggered;
    };
    const WatchdogSettings limit{.limit = 100 * kMiB};
    for (const Case& c : std::initializer_list<Case>{
             {limit, 89 * kMiB, {}, Normal, Normal},
             {limit, 90 * kMiB, {}, Armed, Triggered},
             {limit, 95 * kMiB, {}, Triggered, Triggered},
             {limit, 200 * kMiB, {}, Triggered, Triggered},
             {limit, {}, 1, Normal, Triggered},  // unreadable: as it was
             {{.limit = kMiB, .margin = 2 * kMiB}, 1, {}, Triggered, Triggered},
             {{}, 1024 * kMiB, 257 * kMiB, Normal, Normal},
             {{}, 1024 * kMiB, 256 * kMiB, Armed, Triggered},
             {{}, 1024 * kMiB, 128 * kMiB, Triggered, Triggered},
             {{}, {}, 65 * kMiB, Normal, Normal},
             {{}, {}, 32 * kMiB, Triggered, Triggered}}) {
        const MemorySample sample{c.usage, c.available};
        EXPECT_EQ(MemoryJudge(c.settings).judge(sample, 0, {}).level, c.level)
            << c.usage.value_or(0) << " " << c.available.value_or(0);
        MemoryJudge judge(c.settings);
        judge.judge({.usage = UINT64_MAX, .available = 0}, 0, {});
        EXPECT_EQ(judge.judge(sample, 0, {}).level, c.after_triggered)
            << c.usage.value_or(0) << " " << c.available.value_or(0);
    }
}

TEST(MemoryJudge, LooksCloselyWhileMemoryMayGrow) {
    MemoryJudge judge({.limit = 1000 * kMiB});
    Clock::time_point now;
    const auto next = [&](uint64_t usage) {
        const auto verdict = judge.judge({.usage = usage * kMiB}, 0, now);
        now += verdict.next;
        return verdict;
    };
    EXPECT_EQ(next(100).next, 10s);
    judge.expect_growth();
    EXPECT_EQ(next(100).next, 100ms);
    EXPECT_FALSE(next(400).trigger);  // 600 left, 600 to come within the next 200 ms
    const auto verdict = next(800);
    EXPECT_EQ(verdict.trigger, MemoryJudge::Trigger::Rate);
    EXPECT_EQ(verdict.level, Triggered);
    EXPECT_EQ(next(100).level, Normal);

    while (next(100).next == 100ms) {
    }
    EXPECT_EQ(next(100).next, 400ms);
    EXPECT_EQ(next(100).next, 800ms);
}

TEST(MemoryJudge, ReleasesWhatManyEndedConnectionsLeave) {
    MemoryJudge judge({.limit = 100 * kMiB, .margin = 10 * kMiB});
    Clock::time_point now;
    const auto releases = [&](size_t connections, Clock::duration later) {
        return judge.judge({.usage = 65 * kMiB}, connections, now += later).should_release;
    };
    EXPECT_FALSE(releases(200, 1s));
    EXPECT_FALSE(releases(181, 1s));
    EXPECT_TRUE(releases(162, 1s));
    EXPECT_FALSE(releases(100, 500ms));
    EXPECT_FALSE(releases(120, 1s));
    EXPECT_TRUE(releases(104, 1s));
}

}  // namespace
}  // namespace torvale
