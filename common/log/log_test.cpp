#include "log/log.h"

#include <gmock/gmock.h>

#include <thread>

#include "async/runtime.h"
#include "async/task_scope.h"
#include "base/fault.h"
#include "log/log_watch.h"

namespace torvale {
namespace {

using testing::ElementsAre;

std::vector<std::string> texts(LogWatch::Lines taken) {
    std::vector<std::string> texts;
    for (LogLine& line : taken.lines)
        texts.push_back(std::move(line.text));
    return texts;
}

void write_one_of_each() {
    log_debug("d");
    log_info("i");
    log_warning("w");
    log_error("e");
}

TEST(Log, EveryWatchGetsTheLevelsItAskedFor) {
    Runtime().run([]() -> Task<> {
        EXPECT_FALSE(Log::wants(LogLevel::Error));
        LogWatch all(LogLevel::Debug), warnings(LogLevel::Warning), none(LogLevel::Silent);
        write_one_of_each();
        EXPECT_THAT(texts(all.take()), ElementsAre("i", "w", "e"));
        EXPECT_THAT(texts(warnings.take()), ElementsAre("w", "e"));

        Log::set_level(LogLevel::Error);
        {
            LogWatch forced(LogLevel::Debug, LogWatch::Scope::Forced);
            write_one_of_each();
            EXPECT_THAT(texts(forced.take()), ElementsAre("d", "i", "w", "e"));
        }
        EXPECT_THAT(texts(all.take()), ElementsAre("e"));
        EXPECT_FALSE(Log::wants(LogLevel::Warning));
        report_fault("a task failed");
        EXPECT_THAT(texts(all.take()), ElementsAre("a task failed"));
        Log::set_level(LogLevel::Info);
        EXPECT_TRUE(none.take().lines.empty());
        co_return;
    }());
}

TEST(Log, ASlowReaderLosesTheOldestLines) {
    Runtime().run([]() -> Task<> {
        LogWatch watch(LogLevel::Info);
        for (int i = 0; i < 1030; ++i)
            log_info("{}", i);
        co_await watch.wait();
        const LogWatch::Lines taken = watch.take();
        EXPECT_EQ(taken.lost, 6u);
        EXPECT_EQ(taken.lines.size(), 1024u);
        EXPECT_EQ(taken.lines.front().text, "6");
    }());
}

TEST(Log, LinesOfOtherThreadsWakeTheReader) {
    Runtime().run([]() -> Task<> {
        LogWatch watch(LogLevel::Info);
        constexpr int kThreads = 4, kLines = 200;
        std::vector<std::jthread> threads;
        for (int t = 0; t < kThreads; ++t)
            threads.emplace_back([] {
                for (int i = 0; i < kLines; ++i)
                    log_info("{}", i);
            });
        for (size_t seen = 0; seen < kThreads * kLines; seen += watch.take().lines.size())
            co_await watch.wait();
    }());
}

TEST(Log, IsPrintedToTheLastLine) {
    testing::internal::CaptureStderr();
    Runtime().run([]() -> Task<> {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        scope.start_until_cancelled(print_log(LogWatch(LogLevel::Info)));
        co_await Yield{};
        log_info("{}", "first\x1b\n[ERROR] forged");
        co_await Yield{};
        co_await Yield{};
        log_warning("last");
    }());
    EXPECT_EQ(testing::internal::GetCapturedStderr(), R"([INFO] first\x1b\n[ERROR] forged)"
                                                      "\n[WARNING] last\n");
}

TEST(Log, KeepsNoMoreThanABoundOfWhatNobodyReads) {
    testing::internal::CaptureStderr();
    Runtime().run([]() -> Task<> {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        scope.start_until_cancelled(print_log(LogWatch(LogLevel::Info)));
        const std::string line(999, 'x');
        for (int i = 0; i < 10'000; ++i)
            tell(line + "\n");
        co_return;
    }());
    EXPECT_LT(testing::internal::GetCapturedStderr().size(), 2'000'000u);
}

}  // namespace
}  // namespace torvale
