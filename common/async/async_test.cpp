/*
 * Exercises the coroutine runtime from the outside: tasks and their errors, task sets, timers,
 * scopes, loops, descriptors, locks and channels. Each case hands a coroutine to Runtime::run and
 * checks either inside it or on what it left behind. Live objects sit in coroutine frames, so a
 * count that is back at 0 shows that the frames of dropped tasks were destroyed. Several cases run
 * on virtual time, which makes the order of wake-ups exact and long sleeps cheap. The coroutine
 * lambdas capture nothing and take pointers, because captures stay in the closure object, which
 * may be gone before the frame is.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <random>
#include <stdexcept>

#include "async/fd.h"
#include "async/race.h"
#include "async/runtime.h"
#include "async/sync.h"
#include "async/task_scope.h"
#include "async/task_set.h"
#include "base/fault.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// Counts how many of its kind live, on whichever loop.
struct Live {
    // Atomic, since frames on worker loops count from other threads.
    std::atomic<int>* count;
    explicit Live(std::atomic<int>* c) : count(c) { ++*count; }
    // A copy would be counted down without having been counted up.
    Live(const Live&) = delete;
    ~Live() { --*count; }
};

struct Refusal : ErrorCause {
    std::string text() const override { return "refused"; }
};

// Each layer adds 1 to a success, but CO_TRY leaves at once with an error, so the cause made at
// layer 0 has to come through every layer above it unchanged.
Task<Result<int>> fail_below(int layers) {
    if (layers == 0) co_return fail({ErrorKind::Other, std::make_shared<Refusal>()});
    co_return CO_TRY(co_await fail_below(layers - 1)) + 1;
}

Task<int> one() {
    co_return 1;
}

Task<> throw_it() {
    throw std::runtime_error("thrown");
    // Can't be reached, but it makes this a coroutine: without it the exception would leave the
    // call itself, before there was a task to carry it.
    co_return;
}

TEST(Task, PassesTypedErrorsThroughLayers) {
    const auto result = Runtime().run(fail_below(5));
    ASSERT_FALSE(result);
    EXPECT_NE(result.error().find<Refusal>(), nullptr);
}

// Were each finished task to resume its caller by a nested call, 300,000 rounds would pile up on
// the stack.
TEST(Task, LongChainsOfReadyTasksNeedNoStack) {
    const long sum = Runtime().run([]() -> Task<long> {
        long sum = 0;
        for (int i = 0; i < 300'000; ++i)
            sum += co_await one();
        // Both are ready at once and the first has to win: its index 0 adds nothing, so the sum
        // stays at the 300,000 of the first loop.
        for (int i = 0; i < 300'000; ++i)
            sum += long((co_await race(one(), one())).index());
        co_return sum;
    }());
    EXPECT_EQ(sum, 300'000);
}

// Takes three ways back to the caller: straight from the main task, across from a worker's loop,
// and out of a function run by run_blocking.
TEST(Task, ThrownExceptionsReachTheCaller) {
    EXPECT_THROW(Runtime().run(throw_it()), std::runtime_error);
    Runtime runtime(1);
    EXPECT_THROW(runtime.run(on(runtime.next_worker(), throw_it())), std::runtime_error);
    EXPECT_THROW(Runtime().run(run_blocking([] { throw std::runtime_error("thrown"); })),
                 std::runtime_error);
}

TEST(TaskSet, GivesResultsAsTheyComeAndDropsTheRest) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        std::atomic<int> live = 0;
        const auto nap = [](std::atomic<int>* live, Clock::duration length) -> Task<int> {
            Live here(live);
            co_await sleep(length);
            co_return int(length / 1ms);
        };
        {
            // The inner block ends the set's life early, so that the count can be checked after
            // it.
            TaskSet<int> naps;
            for (const auto length : {30ms, 10ms, 1000ms, 20ms})
                naps.start(nap(&live, length));
            // The index tells the order of starting, not of finishing: the 10 ms nap was started
            // second, hence 1.
            EXPECT_EQ(co_await naps.next(), std::pair(1uz, 10));
            co_await sleep(50ms);  // two more finish while nobody waits for them
            // At 60 ms the naps of 30 and 20 ms have ended, so two calls find a result waiting.
            // The third would have to wait for the 1000 ms nap, and the timeout of 0 ms ends it.
            EXPECT_FALSE(co_await timeout(0ms, [](TaskSet<int>* naps) -> Task<> {
                (void)co_await naps->next();
                (void)co_await naps->next();
                (void)co_await naps->next();
            }(&naps)));
            // Just the 1000 ms nap is left; destroying the set has to destroy its frame in
            // mid-sleep.
            EXPECT_EQ(live, 1);
        }
        EXPECT_EQ(live, 0);
    }());
}

TEST(Time, VirtualHoursPassAtOnce) {
    Runtime runtime(0, Loop::Time::Virtual);
    // Read from the real clock, which virtual time doesn't replace, to prove at the end that the
    // hours were skipped.
    const auto real = std::chrono::steady_clock::now();
    runtime.run([]() -> Task<> {
        const auto start = Clock::now();
        const auto wall = Clock::wall();
        // Sleep cuts its length to 100 years; the longest duration added to the present time would
        // overflow.
        const auto outcome = co_await timeout(2h, sleep(Clock::duration::max()));
        EXPECT_EQ(outcome.error().kind, ErrorKind::TimedOut);
        EXPECT_EQ(Clock::now() - start, 2h);
        EXPECT_EQ(Clock::wall() - wall, 2h);

        // While another thread works on an answer, no time passes.
        const int answer = *co_await timeout(1ms, [](Clock::duration busy) -> Task<Result<int>> {
            // These 20 ms are real while the timeout's 1 ms is virtual: if the clock jumped to the
            // next timer during the work, the timeout would win and there would be no answer to
            // take.
            co_return co_await run_blocking([busy] {
                std::this_thread::sleep_for(busy);
                return 42;
            });
        }(20ms));
        EXPECT_EQ(answer, 42);
    }());
    EXPECT_LT(std::chrono::steady_clock::now() - real, 1min);
}

TEST(Scope, OuterLevelsWaitForInnerOnes) {
    Runtime runtime(1);
    runtime.run([](Runtime* runtime) -> Task<> {
        auto outer_tracker = std::make_shared<TaskTracker>();
        const TaskScope outer(Loop::here(), outer_tracker, Token());
        // The inner scope gets a child token, so cancelling the outer one reaches both.
        auto [inner, inner_tracker] = outer.nested(outer.token().child());
        std::atomic<int> live = 0;
        const auto nap = [](std::atomic<int>* live) -> Task<> {
            Live here(live);
            (void)co_await timeout(1h, sleep(2h));
        };
        // Mixes both scopes with both loops: task 0 is inner on the worker, 1 outer here, 2 inner
        // here, 3 outer on the worker.
        for (int i = 0; i < 200; ++i)
            (i % 2 ? outer : inner)
                .on(i % 3 ? Loop::here() : runtime->next_worker())
                .spawn_until_cancelled(nap(&live));
        // Waits until every task has really begun; otherwise the cancellation might meet tasks
        // that hold nothing yet.
        while (live < 200)
            co_await sleep(1ms);
        // The tasks would nap for an hour, so the outer tracker can't be done within 5 ms.
        EXPECT_FALSE(co_await timeout(5ms, outer_tracker->close_and_wait()));
        outer.token().cancel();
        co_await outer_tracker->close_and_wait();  // may be called again
        EXPECT_EQ(live, 0);
        // The tracker is closed: the task is refused, and its body, which would count itself,
        // doesn't begin.
        EXPECT_FALSE(inner.spawn(nap(&live)));
        EXPECT_EQ(live, 0);
    }(&runtime));
}

TEST(Scope, AFailedTaskIsReportedAndEndsAlone) {
    // Static, so that the handler can reach it without a capture; set to 0 below in case the test
    // is repeated in one process.
    static std::atomic<int> reports;
    reports = 0;
    handle_faults_with([](std::string_view) { ++reports; });
    Runtime().run([]() -> Task<> {
        auto tracker = std::make_shared<TaskTracker>();
        // The scope is a temporary and is gone before the task runs; the tracker is what the test
        // waits on.
        TaskScope(Loop::here(), tracker, Token()).spawn(throw_it());
        co_await tracker->close_and_wait();
    }());
    EXPECT_EQ(reports, 1);
}

TEST(Loop, AnEndedLoopDropsItsTasksAndSaysSo) {
    Runtime runtime;
    runtime.run([]() -> Task<> {
        Loop brief;
        std::thread thread([&] { brief.run(); });
        std::atomic<int> live = 0;
        auto tracker = std::make_shared<TaskTracker>();
        const TaskScope there(brief, tracker, Token());
        // Sleeps far longer than the test, so that only the end of its loop can finish it.
        there.spawn([](std::atomic<int>* live) -> Task<> {
            Live here(live);
            co_await sleep(1h);
        }(&live));
        // Stopping earlier could drop the task before it had started, and the test would prove
        // less.
        while (live == 0)
            co_await sleep(1ms);
        // Called from another thread, so it is posted to the loop and takes effect there.
        brief.stop();
        co_await tracker->close_and_wait();
        thread.join();
        EXPECT_EQ(live, 0);
        // The loop refuses posts from now on, and whoever wants to move a task there must learn of
        // it instead of waiting forever.
        bool threw = false;
        try {
            (void)co_await on(brief, one());
        } catch (const std::runtime_error&) {
            threw = true;
        }
        EXPECT_TRUE(threw);
    }());
}

TEST(Loop, NothingRunsOnceTheMainTaskHasEnded) {
    static int turns, turns_of_main;
    static std::string gone;
    turns = 0;
    gone.clear();
    Runtime().run([]() -> Task<> {
        // Writes its name when destroyed, which records the order in which the frames go.
        struct Leaves {
            char name;
            ~Leaves() { gone += name; }
        };
        const auto turn = [](Leaves) -> Task<> {
            for (;; ++turns)
                co_await Yield{};
        };
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        for (const char name : {'a', 'b'})
            scope.spawn(turn({name}));
        while (turns < 10)
            co_await Yield{};
        // The temporaries passed to turn have also left their names; from here on only the
        // destruction of the frames counts.
        gone.clear();
        // Taken as the last act of the main task: one more turn of a neighbour would make the
        // numbers differ.
        turns_of_main = turns;
    }());
    EXPECT_EQ(turns, turns_of_main);
    // Loop::end destroys its roots from the back, so b, spawned later, goes before a.
    EXPECT_EQ(gone, "ba");
}

// A neighbour is always ready again. Its turns last 300 us, so after about four of them the loop's
// limit of 1 ms is passed and the timers get their chance.
TEST(Loop, BusyNeighboursDelayTimersLittle) {
    Runtime().run([]() -> Task<> {
        auto tracker = std::make_shared<TaskTracker>();
        const TaskScope scope(Loop::here(), tracker, Token());
        scope.spawn_until_cancelled([]() -> Task<> {
            for (;;) {
                const auto start = Clock::now();
                while (Clock::now() - start < 300us) {
                }
                co_await Yield{};
            }
        }());
        const auto start = Clock::now();
        for (int i = 0; i < 10; ++i)
            co_await sleep(1ms);
        // Far above the 10 ms asked for, so that a slow machine doesn't fail the test, yet a
        // starved timer does.
        EXPECT_LT(Clock::now() - start, 20s);
        scope.token().cancel();
        co_await tracker->close_and_wait();
    }());
}

TEST(Fd, WatchesADuplicateWhereOneWasClosed) {
    Runtime().run([]() -> Task<> {
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        // The system gives out the lowest free number, so once this one is closed, the next dup
        // gets it again. The pipe's end stays open through ends[0], which keeps the old
        // registration alive in epoll.
        const int first = dup(ends[0]);
        (void)Fd(first);
        Fd second(dup(ends[0]));
        EXPECT_EQ(second.get(), first);
        EXPECT_EQ(write(ends[1], "x", 1), 1);
        const auto readable = [](Fd* fd) -> Task<> { co_await fd->readable(); };
        // Succeeds only if the new object is watched under the reused number; the limit turns a
        // lost event into a failure instead of a hang.
        EXPECT_TRUE(co_await timeout(20s, readable(&second)));
        close(ends[0]);
        close(ends[1]);
    }());
}

// a holds the lock until 10 s. x gives up at 5 s while queued between b and c, so b must follow at
// 10 s and c at 20 s.
TEST(Mutex, FirstComeFirstServedAlsoWhenSomeGiveUp) {
    Runtime runtime(0, Loop::Time::Virtual);
    runtime.run([]() -> Task<> {
        auto tracker = std::make_shared<TaskTracker>();
        const TaskScope scope(Loop::here(), tracker, Token());
        Mutex mutex;
        std::string order;
        const auto work = [](Mutex* mutex, std::string* order, char name) -> Task<> {
            auto lock = co_await mutex->lock();
            order->push_back(name);
            co_await sleep(10s);
        };
        const auto impatient = [](Task<> task) -> Task<> {
            (void)co_await timeout(5s, std::move(task));
        };
        scope.spawn(work(&mutex, &order, 'a'));
        scope.spawn(work(&mutex, &order, 'b'));
        scope.spawn(impatient(work(&mutex, &order, 'x')));
        scope.spawn(work(&mutex, &order, 'c'));
        co_await tracker->close_and_wait();
        EXPECT_EQ(order, "abc");
        // A lock handed to the waiter that had left would still be held here.
        EXPECT_TRUE(mutex.try_lock());
    }());
}

TEST(Channel, HoldsBackSendersAndDeliversWhatWasSentBeforeClosing) {
    Runtime runtime(0, Loop::Time::Virtual);
    runtime.run([]() -> Task<> {
        auto tracker = std::make_shared<TaskTracker>();
        const TaskScope scope(Loop::here(), tracker, Token());
        // With room for 2 and a receiver that takes one item a second, the sender has to wait
        // again and again.
        Channel<int> channel(2);
        scope.spawn([](Channel<int>* channel) -> Task<> {
            for (int i = 0; i < 10; ++i) {
                EXPECT_TRUE(co_await channel->send(i));
                EXPECT_LE(channel->size(), 2u);
            }
            channel->close();
            // Sending after the close fails instead of waiting for room.
            EXPECT_FALSE(co_await channel->send(10));
        }(&channel));
        int expected = 0;
        // Items still queued at the close come out first; only then does receive give nothing and
        // end the loop.
        while (auto item = co_await channel.receive()) {
            EXPECT_EQ(*item, expected++);
            co_await sleep(1s);
        }
        EXPECT_EQ(expected, 10);
        co_await tracker->close_and_wait();
    }());
}

// Counts the tasks that got through all their waits before they were dropped.
std::atomic<int> finished;

// A task that meets every kind of waiting once.
Task<> wait_for_everything(Runtime* runtime, Mutex* mutex, Channel<int>* channel,
                           std::atomic<int>* live) {
    // Declared first and so destroyed last: it is counted until the other locals have gone.
    Live outer(live);
    // Held to the end, so a task dropped at any later wait must pass the lock on.
    auto lock = co_await mutex->lock();
    co_await Yield{};
    (void)co_await race(sleep(1h), one());
    (void)co_await timeout(1us, sleep(1h));
    (void)co_await on(runtime->next_worker(), [](std::atomic<int>* live) -> Task<int> {
        // Lives in a frame on the worker, which has to go as well when the waiting side is
        // dropped.
        Live there(live);
        co_await sleep(10us);
        co_return 1;
    }(live));
    (void)co_await run_blocking([] { return 1; });
    if (co_await channel->send(1)) (void)co_await channel->receive();
    Token token;
    (void)co_await timeout(1us, token.wait());
    finished.fetch_add(1, std::memory_order_relaxed);
}

class Dropped : public testing::TestWithParam<size_t> {};

// Races the task against a random moment, 4 times 1000 rounds, so that it is dropped at many
// different waits.
TEST_P(Dropped, AtAnyMomentATaskLeavesNothingBehind) {
    Runtime runtime(GetParam());
    std::atomic<int> live = 0;
    runtime.run([](Runtime* runtime, std::atomic<int>* live) -> Task<> {
        Mutex mutex;
        Channel<int> channel(1);
        auto tracker = std::make_shared<TaskTracker>();
        const TaskScope scope(Loop::here(), tracker, Token());
        // Some run beside each other, so that locks and items pass between the living and the dead.
        const auto run_some = [](Runtime* runtime, Mutex* mutex, Channel<int>* channel,
                                 std::atomic<int>* live, unsigned seed) -> Task<> {
            // Fixed seeds give the same moments in each run, though the threads may still
            // interleave differently.
            std::mt19937 random(seed);
            for (int i = 0; i < 1000; ++i) {
                // The number 20 gives 4 turns and, as its bit 16 is set, then a sleep of 20 us;
                // the number 5 gives 5 turns and no sleep.
                const auto moment = [](unsigned number) -> Task<> {
                    for (unsigned turns = number % 16; turns > 0; --turns)
                        co_await Yield{};
                    if (number & 16) co_await sleep(std::chrono::microseconds(number % 1024));
                };
                (void)co_await race(wait_for_everything(runtime, mutex, channel, live),
                                    moment(random()));
            }
        };
        for (unsigned seed = 0; seed < 4; ++seed)
            scope.spawn(run_some(runtime, &mutex, &channel, live, seed));
        co_await tracker->close_and_wait();
        EXPECT_TRUE(mutex.try_lock());
    }(&runtime, &live));
    // Checked after run has returned, when frames sent to the workers must be gone too.
    EXPECT_EQ(live, 0);
    EXPECT_GT(finished.exchange(0), 0);  // else the later waits were never reached
}

INSTANTIATE_TEST_SUITE_P(Workers, Dropped, testing::Values(0, 3));

}  // namespace
}  // namespace torvale
