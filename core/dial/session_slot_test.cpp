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

Task<Slot::Dialed> dial(std::shared_ptr<Server> server, DialContext) {
    return server->dial();
}

TaskScope scope(Token closed = {}) {
    return TaskScope(Loop::here(), std::make_shared<TaskTracker>(), std::move(closed));
}

TEST(SessionSlot, DialsOnceForAllWhoNeedIt) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto server = std::make_shared<Server>();
        Slot slot(scope(), server, dial);
        // The first one gives up early; its dial goes on for the others.
        auto both = co_await race(slot.acquire({}), sleep(1ms));
        EXPECT_EQ(both.index(), 1u);
        DialContext hasty;
        hasty.deadline = Clock::now();
        EXPECT_EQ((co_await slot.acquire(hasty)).error().kind, ErrorKind::TimedOut);
        const auto first = *co_await slot.acquire({});
        EXPECT_EQ(*co_await slot.acquire({}), first);
        EXPECT_EQ(server->dials, 1);

        DialContext barred;
        barred.barred_node = "a";
        EXPECT_NE(*co_await slot.acquire(barred), first);
        EXPECT_EQ(*co_await slot.acquire({}), first);

        first->open = false;  // the server has closed it
        const auto second = *co_await slot.acquire({});
        EXPECT_NE(second, first);
        slot.discard(second);
        EXPECT_NE(*co_await slot.acquire({}), second);
        EXPECT_EQ(server->dials, 4);
    }());
}

// The user's script that finds the server of a node may ask others through that node.
TEST(SessionSlot, LetsNoDialWaitForItself) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        struct Scripted : Server {
            Slot* slot = nullptr;
        };
        const auto server = std::make_shared<Scripted>();
        Slot slot(scope(), server,
                  [](std::shared_ptr<Scripted> server, DialContext context) -> Task<Slot::Dialed> {
                      if (!context.for_script)
                          EXPECT_TRUE(co_await server->slot->acquire({.for_script = true}));
                      co_return co_await server->dial();
                  });
        server->slot = &slot;
        EXPECT_TRUE(co_await timeout(1s, slot.acquire({})));
    }());
}

TEST(SessionSlot, KeepsNothingFromBeforeAChangeOfTheNetwork) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto server = std::make_shared<Server>();
        const Token closed;
        Slot slot(scope(closed), server, dial);
        const auto change = [](Slot* slot) -> Task<Result<>> {
            co_await sleep(1ms);
            slot->reset();
            co_return Result<>{};
        };
        const auto old = *co_await slot.acquire({});
        slot.reset();
        EXPECT_FALSE(old->open);
        std::optional<Slot::Dialed> dialed, waited;
        const auto ask = [](Slot* slot, std::optional<Slot::Dialed>* dialed) -> Task<Result<>> {
            *dialed = co_await slot->acquire({});
            co_return Result<>{};
        };
        EXPECT_TRUE(
            co_await try_both(ask(&slot, &dialed), try_both(ask(&slot, &waited), change(&slot))));
        EXPECT_EQ(dialed->error().text(), "the network changed while connecting");
        EXPECT_EQ(slot.current(), waited->value());  // dialed anew
        slot.reset();

        server->refuses = ErrorKind::ConnectionRefused;
        EXPECT_EQ((co_await slot.acquire({})).error().kind, ErrorKind::ConnectionRefused);
        closed.cancel();
        EXPECT_EQ((co_await slot.acquire({})).error().kind, ErrorKind::Cancelled);
    }());
}

}  // namespace
}  // namespace torvale
