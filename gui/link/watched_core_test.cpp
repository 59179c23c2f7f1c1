/*
 * Gives watch_core an invented process that ignores SIGTERM, and checks in virtual time, without
 * really waiting, that stop goes on to SIGKILL.
 */
#include "link/watched_core.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <vector>

#include "link/testing.h"

namespace torvale {
namespace {

TEST(WatchedCore, IsKilledWhenItDoesNotEndInOrder) {
    testing::run_virtual([](TaskScope scope) -> Task<> {
        struct Process {
            std::vector<int> signals;
            Event gone;
        } process;
        // Signals are only noted here, so the pid 7 below is never touched. SIGTERM leaves `gone`
        // unset, which makes stop run out of patience.
        const auto signal = [&process](int number) {
            process.signals.push_back(number);
            if (number == SIGKILL) process.gone.set();
        };
        const auto end = [](Process* process) -> Task<std::string> {
            co_await process->gone.wait();
            co_return "signal: 9";
        };
        const auto core = watch_core(scope, CoreOwner::Gui, 7, signal, end(&process));
        EXPECT_TRUE(co_await core->stop());
        EXPECT_THAT(process.signals, ::testing::ElementsAre(SIGTERM, SIGKILL));
        // Asked after the end, it still gives the stored reason.
        EXPECT_EQ(co_await core->ended(), "signal: 9");
    });
}

}  // namespace
}  // namespace torvale
