/*
 * Gives commands to a `Core` that launches fake processes, and checks how each command ends, how
 * many processes were started and how many still run. Commands that overlap are run together by
 * `run_all`; helpers that sleep first place a command or a death in the middle of another one. The
 * fake's settings hold for later starts too, so the order of steps within a test matters.
 */
#include "link/core.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "async/task_set.h"
#include "ipc/endpoint.h"
#include "ipc/proxies.h"
#include "link/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::FakeCore;
using ::testing::HasSubstr;
using testing::run_virtual;
using Outcome = Core::Outcome;

// Awaits commands that are given one right after the other, and tells how each ended.
Task<std::vector<Core::Reached>> run_all(std::vector<Task<Result<Core::Reached>>> commands) {
    TaskSet<Result<Core::Reached>> all;
    std::vector<Core::Reached> results(commands.size());
    for (auto& command : commands)
        all.start(std::move(command));
    while (all.is_owed()) {
        // Tasks may end in any order; the number puts each result at the place of its command. A
        // failed one leaves a default `Reached` there.
        auto [number, reached] = co_await all.next();
        EXPECT_TRUE(reached) << reached.error().text();
        if (reached) results[number] = *reached;
    }
    co_return results;
}

// The tasks are moved in one by one, since an initializer list would have to copy them.
std::vector<Task<Result<Core::Reached>>> list(auto... commands) {
    std::vector<Task<Result<Core::Reached>>> tasks;
    (tasks.push_back(std::move(commands)), ...);
    return tasks;
}

TEST(Core, OnlyTheNewestWishIsPursued) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = std::make_shared<Core>(scope, fake);
        const auto demand = std::make_shared<int>();

        // All three want a running core, so the first two join the last and get its session, with
        // its demand, from a single process.
        auto ends = co_await run_all(list(core->start(), core->start(), core->start(demand)));
        EXPECT_EQ(ends[0].outcome, Outcome::Coalesced);
        EXPECT_EQ(ends[1].outcome, Outcome::Coalesced);
        EXPECT_EQ(ends[2].outcome, Outcome::Applied);
        EXPECT_EQ(ends[0].session, core->session());
        EXPECT_EQ(core->session()->demand, demand);
        EXPECT_EQ(fake->started, 1u);

        // A core that runs already satisfies a plain start: the session stays and no process is
        // added.
        EXPECT_EQ((co_await core->start())->session, ends[0].session);
        EXPECT_EQ(fake->started, 1u);

        const auto again = co_await core->restart();
        EXPECT_NE(again->session, ends[0].session);
        // The restart is the fifth command after three starts and one more, so the start that
        // changed nothing has counted too.
        EXPECT_EQ(again->session->revision, 5u);
        EXPECT_EQ(fake->started, 2u);
        EXPECT_EQ(fake->running, 1u);

        // A close contradicts the restart, which is therefore superseded, not coalesced. The
        // second close wants the same as the first, and both are applied.
        ends = co_await run_all(list(core->restart(), core->close(), core->close()));
        EXPECT_EQ(ends[0].outcome, Outcome::Superseded);
        EXPECT_EQ(ends[1].outcome, Outcome::Applied);
        EXPECT_EQ(ends[2].outcome, Outcome::Applied);
        EXPECT_EQ(fake->running, 0u);
        // Closing is final: a later start fails, and whoever waits for a loss gets nothing instead
        // of waiting on.
        EXPECT_EQ((co_await core->start()).error().kind, ErrorKind::NotConnected);
        EXPECT_FALSE(co_await core->next_loss());
    });
}

TEST(Core, ACommandDuringAStartIsHeeded) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = std::make_shared<Core>(scope, fake);
        // The hello takes 2 s, so commands given after 1 s arrive while the start is still under
        // way.
        fake->answer<ipc::CoreHello>([](auto) -> Task<ipc::ApiResult<ipc::HelloResult>> {
            co_await sleep(2s);
            co_return ipc::HelloResult{.limits = {.max_message = 1 << 20}};
        });
        const auto restart_later = [](std::shared_ptr<Core> core) -> Task<Result<Core::Reached>> {
            co_await sleep(1s);
            co_return co_await core->restart();
        };
        auto ends = co_await run_all(list(core->start(), restart_later(core)));
        // The restart also leads to a running core, so the start ends with the same session,
        // though a second process had to be launched for it.
        EXPECT_EQ(ends[0].outcome, Outcome::Coalesced);
        EXPECT_EQ(ends[0].session, ends[1].session);
        EXPECT_EQ(fake->started, 2u);

        const auto close_later = [](std::shared_ptr<Core> core) -> Task<Result<Core::Reached>> {
            co_await sleep(1s);
            const auto before = Clock::now();
            auto closed = co_await core->close();
            // The hello would need another second, so this bound shows that the close doesn't wait
            // for it.
            EXPECT_LT(Clock::now() - before, 100ms);
            co_return closed;
        };
        ends = co_await run_all(list(core->restart(), close_later(core)));
        EXPECT_EQ(ends[0].outcome, Outcome::Superseded);
        EXPECT_EQ(fake->running, 0u);

        const auto wait = []() -> Task<Result<>> {
            co_await sleep(1h);
            co_return Result<>{};
        };
        // Now the launcher itself hangs, so the close comes before there is any process. A new
        // `Core` is needed, as the first one is closed for good.
        fake->before_start = [wait](auto&) { return wait(); };
        const auto other = std::make_shared<Core>(scope, fake);
        ends = co_await run_all(list(other->start(), close_later(other)));
        EXPECT_EQ(ends[0].outcome, Outcome::Superseded);
    });
}

TEST(Core, ALostCoreIsToldAndNotStartedAgain) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = std::make_shared<Core>(scope, fake);
        EXPECT_TRUE(co_await core->start());
        fake->answer<ipc::NodePing>([](auto) -> Task<ipc::ApiResult<ipc::NodePingResult>> {
            co_await sleep(1h);
            co_return ipc::NodePingResult{};
        });
        const auto die = [](std::shared_ptr<FakeCore> fake) -> Task<Result<ipc::NodePingResult>> {
            co_await sleep(1s);
            fake->die();
            // Keeps this task from winning the race, so that the result is the one of the
            // interrupted call.
            co_await sleep(1h);
            co_return ipc::NodePingResult{};
        };
        const auto ping = std::get<0>(co_await race(core->call<ipc::NodePing>(), die(fake)));
        EXPECT_EQ(ping.error().kind, ErrorKind::NotConnected);
        const auto loss = co_await core->next_loss();
        EXPECT_THAT(loss->text(), HasSubstr("signal: 9"));
        EXPECT_FALSE(core->session());
        // Time enough for an unwanted start to show; the count must stay at 1 until someone asks.
        co_await sleep(1min);
        EXPECT_EQ(fake->started, 1u);

        EXPECT_TRUE(co_await core->start());
        EXPECT_EQ(fake->started, 2u);

        // One that hangs up and still runs is out of the way before the next.
        fake->hang_up();
        // The link is gone but the process still runs when the next start is given. The loss is
        // told all the same, and after a second only the third process is left.
        co_await sleep(100ms);
        EXPECT_TRUE(co_await core->start());
        EXPECT_TRUE(co_await core->next_loss());
        co_await sleep(1s);
        EXPECT_TRUE(core->session());
        EXPECT_EQ(fake->started, 3u);
        EXPECT_EQ(fake->running, 1u);
    });
}

TEST(Core, OneThatHangsIsKilledAndLost) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = std::make_shared<Core>(scope, fake);
        // Static, so that the handler reads the current value without a capture and the test can
        // change it while the core runs.
        static Clock::duration answer_takes;
        fake->answer<ipc::CoreLastWarnings>([](auto) -> Task<ipc::ApiResult<ipc::WarningList>> {
            co_await sleep(answer_takes);
            co_return ipc::WarningList{};
        });
        EXPECT_TRUE(co_await core->start());
        // Slow answers are no loss: with 7 s for each, the session outlasts five minutes.
        answer_takes = 7s;
        co_await sleep(5min);
        EXPECT_TRUE(core->session());

        // From here on no answer comes in time and a stop has no effect, yet within 21 s the loss
        // must be told and the process be gone.
        answer_takes = 1h;
        fake->ignores_stop = true;
        const auto before = Clock::now();
        EXPECT_TRUE(co_await core->next_loss());
        EXPECT_LT(Clock::now() - before, 21s);
        EXPECT_EQ(fake->running, 0u);
    });
}

TEST(Core, FailedStartsSayWhyAndLeaveNothingBehind) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = std::make_shared<Core>(scope, fake);

        fake->is_silent = true;
        auto started = co_await core->start();
        EXPECT_EQ(started.error().kind, ErrorKind::TimedOut);

        const auto die = [](std::shared_ptr<FakeCore> fake) -> Task<Result<Core::Reached>> {
            co_await sleep(1s);
            fake->die("exit code: 127");
            co_return Core::Reached{};
        };
        TaskSet<Result<Core::Reached>> both;
        both.start(core->start());
        // This one ends after 1 s with a placeholder result, which is taken first and ignored. The
        // second result is then that of the start, and must name the exit code.
        both.start(die(fake));
        (void)co_await both.next();
        started = (co_await both.next()).second;
        EXPECT_THAT(started.error().text(), HasSubstr("exit code: 127"));

        // The launcher's refusal has to reach the caller with its kind unchanged.
        fake->before_start = [](auto&) { return fail(ErrorKind::PermissionDenied, "no"); };
        started = co_await core->start();
        EXPECT_EQ(started.error().kind, ErrorKind::PermissionDenied);

        EXPECT_EQ(fake->running, 0u);
        // None of the three failed starts may leave its socket file in the folder.
        EXPECT_TRUE(std::filesystem::is_empty(ipc::runtime_folder()));
        // The same `Core` must be usable after its failures, once the fake behaves again.
        fake->is_silent = false;
        fake->before_start = {};
        EXPECT_TRUE(co_await core->start());
    });
}

TEST(Core, ClosingDoesNotWaitForACoreThatIgnoresIt) {
    run_virtual([](TaskScope scope) -> Task<> {
        const auto fake = std::make_shared<FakeCore>(scope);
        const auto core = std::make_shared<Core>(scope, fake);
        fake->ignores_stop = true;
        EXPECT_TRUE(co_await core->start());
        const auto close_later = [](std::shared_ptr<Core> core) -> Task<Result<Core::Reached>> {
            co_await sleep(1s);
            co_return co_await core->close();
        };
        const auto before = Clock::now();
        (void)co_await run_all(list(core->restart(), close_later(core)));
        // The close is given after 1 s, which leaves it at most 2.5 s to get rid of a core that
        // ignores the stop.
        EXPECT_LE(Clock::now() - before, 3500ms);
        EXPECT_EQ(fake->running, 0u);
    });
}

}  // namespace
}  // namespace torvale
