#include "dial/session_pool.h"

#include <gtest/gtest.h>

#include "async/runtime.h"
#include "net/pipe.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

struct Line {
    bool is_open() const { return !silence; }
    void close() {}
    size_t streams() const { return used; }
    std::optional<size_t> most_streams() const { return SIZE_MAX; }
    Clock::time_point last_heard() const { return heard; }
    std::optional<Clock::time_point> silent_since() const { return silence; }

    const Clock::time_point heard = Clock::now();
    std::optional<Clock::time_point> silence;
    size_t used = 0;
};

struct Server {
    std::vector<std::shared_ptr<Line>> lines;
    int dials = 0;
    int failures = 0;  // still to come

    SessionPool<Line> pool() {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        return {scope, {.max_streams = 1, .dial_limit = 5s}, [this](const DialContext&) {
                    return dial();
                }};
    }
    Task<Result<std::shared_ptr<Line>>> dial() {
        ++dials;
        co_await sleep(1s);
        if (failures-- > 0) co_return fail(ErrorKind::ConnectionRefused);
        co_return lines.emplace_back(std::make_shared<Line>());
    }
};

Task<Result<std::unique_ptr<Stream>>> open(std::shared_ptr<Line>) {
    co_return make_pipe().first;
}

TEST(SessionPool, DialsOnceMoreWhileThereIsTime) {
    const struct {
        int failures;
        Clock::duration time;
        int dials;
        bool succeeds;
    } cases[] = {{1, 5s, 2, true}, {2, 5s, 2, false}, {1, 1s, 1, false}};
    for (const auto& c : cases)
        Runtime(0, Loop::Time::Virtual).run([](const auto* c) -> Task<> {
            Server server{.failures = c->failures};
            auto pool = server.pool();
            DialContext context;
            context.deadline = Clock::now() + c->time;
            EXPECT_EQ(bool(co_await pool.open(context, open)), c->succeeds);
            EXPECT_EQ(server.dials, c->dials);
        }(&c));
}

// The line may have died below all of them, and nobody has asked the others.
TEST(SessionPool, PassesOverThoseThatHaveNotBeenHeardSinceOneFellSilent) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Server server;
        auto pool = server.pool();
        EXPECT_TRUE(co_await pool.open({}, open));
        server.lines[0]->used = 1;
        EXPECT_TRUE(co_await pool.open({}, open));
        server.lines[0]->used = 0;
        co_await sleep(1s);
        server.lines[0]->silence = Clock::now();
        EXPECT_TRUE(co_await pool.open({}, open));
        EXPECT_EQ(server.dials, 3);
        EXPECT_TRUE(co_await pool.open({}, open));  // in the last one
        EXPECT_EQ(server.dials, 3);
    }());
}

}  // namespace
}  // namespace torvale
