#include "dial/session_slot.h"

#include <gtest/gtest.h>

#include "async/runtime.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

struct Line {
    bool is_open() const { return open; }
    void close() { open = false; }
    bool open = true;
};
using Slot = SessionSlot<Line>;

struct Server {
    int dials = 0;
    std::optional<Error> refuses;

    Task<Slot::Dialed> dial() {
        ++dials;
        co_await sleep(5ms);
        if (refuses) co_return fail(*refuses);
        co_return std::make_shared<Line>();
    }
};

Task<Slot::Dialed> ask(Slot* slot, Server* server, DialContext context = {}) {
    return slot->acquire(std::move(context), server->dial());
}

TEST(SessionSlot, DialsOnceForAllWhoNeedIt) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Server server;
        Slot slot(TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token()));
        // The first one gives up early; its dial goes on for the others.
        auto both = co_await race(ask(&slot, &server), sleep(1ms));
        EXPECT_EQ(both.index(), 1u);
        DialContext hasty;
        hasty.deadline = Clock::now();
        EXPECT_EQ((co_await ask(&slot, &server, hasty)).error().kind, ErrorKind::TimedOut);
        const auto first = *co_await ask(&slot, &server);
        EXPECT_EQ(*co_await ask(&slot, &server), first);
        EXPECT_EQ(server.dials, 1);

        DialContext barred;
        barred.barred_node = "a";
        EXPECT_NE(*co_await ask(&slot, &server, barred), first);
        EXPECT_EQ(*co_await ask(&slot, &server), first);

        first->open = false;  // the server has closed it
        const auto second = *co_await ask(&slot, &server);
        EXPECT_NE(second, first);
        slot.discard(second);
        EXPECT_NE(*co_await ask(&slot, &server), second);
        EXPECT_EQ(server.dials, 4);
    }());
}

// The user's script that finds the server of a node may ask others through that node.
TEST(SessionSlot, LetsNoDialWaitForItself) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Server server;
        Slot slot(TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token()));
        const auto dial = [](Slot* slot, Server* server) -> Task<Slot::Dialed> {
            EXPECT_TRUE(co_await ask(slot, server, {.for_script = true}));
            co_return co_await server->dial();
        };
        EXPECT_TRUE(co_await timeout(1s, slot.acquire({}, dial(&slot, &server))));
    }());
}

TEST(SessionSlot, KeepsNothingFromBeforeAChangeOfTheNetwork) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        Server server;
        const Token closed;
        Slot slot(TaskScope(Loop::here(), std::make_shared<TaskTracker>(), closed));
        const auto change = [](Slot* slot) -> Task<Result<>> {
            co_await sleep(1ms);
            slot->reset();
            co_return Result<>{};
        };
        const auto old = *co_await ask(&slot, &server);
        slot.reset();
        EXPECT_FALSE(old->open);
        std::optional<Slot::Dialed> dialed, waited;
        const auto dial = [](Slot* slot, Server* server,
                             std::optional<Slot::Dialed>* dialed) -> Task<Result<>> {
            *dialed = co_await ask(slot, server);
            co_return Result<>{};
        };
        EXPECT_TRUE(co_await try_both(dial(&slot, &server, &dialed),
                                      try_both(dial(&slot, &server, &waited), change(&slot))));
        EXPECT_EQ(dialed->error().text(), "the network changed while connecting");
        EXPECT_EQ(slot.current(), waited->value());  // dialed anew
        slot.reset();

        server.refuses = ErrorKind::ConnectionRefused;
        EXPECT_EQ((co_await ask(&slot, &server)).error().kind, ErrorKind::ConnectionRefused);
        closed.cancel();
        EXPECT_EQ((co_await ask(&slot, &server)).error().kind, ErrorKind::Cancelled);
    }());
}

}  // namespace
}  // namespace torvale
