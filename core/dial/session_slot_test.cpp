#include "dial/session_slot.h"

#include <gtest/gtest.h>

#include "async/runtime.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using testing::must;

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
        EXPECT_TRUE(co_await slot.acquire({}));
        co_await sleep(1h);  // it may carry something quiet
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

// A reload may come at any time.
TEST(SessionSlot, LetsADialOutliveEverythingAroundIt) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        auto server = std::make_shared<Server>();
        const std::weak_ptr<Server> known = server;
        auto slot = std::make_unique<Slot>(scope(), std::move(server), dial);
        (void)co_await race(slot->acquire({}), sleep(1ms));
        slot.reset();
        EXPECT_EQ(known.lock()->dials, 1);
        co_await sleep(10ms);  // the dial goes on with what it has
        EXPECT_TRUE(known.expired());
    }());
}

Task<Result<int>> one_after(Clock::duration length) {
    co_await sleep(length);
    co_return 1;
}

// Makes something that takes so long, within the time that there is.
Task<Result<>> use(Slot* slot, Clock::duration needed, Clock::duration limit = 5s) {
    DialContext context;
    context.deadline = Clock::now() + limit;
    const auto made = co_await slot->use<int>(
        context, [needed](std::shared_ptr<Line>) { return one_after(needed); });
    EXPECT_EQ(made.has_value(), needed < limit);
    co_return Result<>{};
}

// All streams that the server takes may be held by uploads that are stuck.
TEST(SessionSlot, KeepsNoSessionOfWhichNobodyGetsAnything) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto server = std::make_shared<Server>();
        Slot slot(scope(), server, dial);
        EXPECT_TRUE(co_await use(&slot, 1s));
        const auto first = slot.current();
        EXPECT_TRUE(co_await try_both(use(&slot, 1h), use(&slot, 1s)));  // one of two got something
        EXPECT_TRUE(co_await use(&slot, 1h, 100ms));                     // which says little
        EXPECT_EQ(slot.current(), first);
        EXPECT_TRUE(co_await use(&slot, 1h));
        EXPECT_EQ(slot.current(), nullptr);
        EXPECT_TRUE(first->is_open()) << "others still use it";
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

// As where a node's dialer proxy leads back to the node.
TEST(SessionSlot, RefusesADialThatNeedsItself) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        struct Circle {
            Slot* slot = nullptr;
            std::string said;
        };
        const auto circle = std::make_shared<Circle>();
        Slot slot(scope(), circle,
                  [](std::shared_ptr<Circle> circle, DialContext context) -> Task<Slot::Dialed> {
                      context = must(context.enter(std::make_shared<const std::string>("node")));
                      context = must(context.enter(std::make_shared<const std::string>("other")));
                      auto dialed = co_await circle->slot->acquire(context);
                      circle->said = dialed.error().text();
                      co_return dialed;
                  });
        circle->slot = &slot;
        EXPECT_TRUE((co_await timeout(1s, slot.acquire({}))).error().find<DialRefusal>());
        EXPECT_EQ(circle->said, "dialer proxy loop through node");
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
