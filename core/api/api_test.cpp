/*
 * Fills event streams while their reader is slow or late, inside a Runtime, and checks what the
 * reader still gets. drain() turns all that is waiting into one string, so that lost items, a
 * resync and the end of a stream can be compared together.
 */
#include <gtest/gtest.h>

#include "api/connection_watch.h"
#include "api/event_queue.h"
#include "api/traffic_watch.h"
#include "async/runtime.h"

namespace torvale {
namespace {

std::string drain(rpc::ItemStream& queue) {
    std::string seen;
    for (;;) {
        const auto next = queue.take();
        if (!next) return seen;
        // The number of lost items is put before the item that tells of them, as in "-2 345".
        if (const auto* item = std::get_if<rpc::Item>(&*next))
            seen += (item->lost ? "-" + std::to_string(item->lost) + " " : "") + item->json;
        else
            seen += std::holds_alternative<rpc::Resync>(*next) ? "resync" : "end";
        if (std::holds_alternative<rpc::End>(*next)) return seen;
    }
}

TEST(EventQueue, ASlowReaderLosesWhatItsMethodCanLose) {
    Runtime().run([]() -> Task<> {
        struct Case {
            ipc::StreamClass overflow;
            size_t capacity;
            std::string seen;
        };
        using enum ipc::StreamClass;
        // Five items go in before one is taken. Latest keeps 5 and tells of no loss, DropOldest
        // with room for three loses 1 and 2, and Resync gives up what was waiting and ends, unless
        // all five fit.
        for (const Case& c : {Case{Latest, 1, "5"}, Case{DropOldest, 3, "-2 345"},
                              Case{Resync, 3, "resyncend"}, Case{Resync, 5, "12345"}}) {
            EventQueue queue(c.overflow, c.capacity);
            for (int i = 1; i <= 5; ++i)
                queue.push(std::to_string(i));
            EXPECT_EQ(drain(queue), c.seen);
        }
        EventQueue closed(Resync, 3);
        // What was queued before close() is still read; the push after it has no effect.
        closed.push("1");
        closed.close();
        closed.push("2");
        EXPECT_EQ(drain(closed), "1end");
        co_return;
    }());
}

TEST(ConnectionWatchers, FollowMoreBusyConnectionsThanASlowReaderMayMiss) {
    Runtime().run([]() -> Task<> {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        ConnectionTable table(scope);
        const auto watchers = std::make_shared<ConnectionWatchers>(table);
        const auto watched = watchers->watch(true);
        const InboundRequest request{
            .inbound = std::make_shared<const InboundInfo>(InboundKind::Socks5),
            .destination = SocketAddress{}};
        std::vector<std::shared_ptr<const ConnectionEntry>> entries;
        for (int i = 0; i < 8193; ++i)
            entries.push_back(std::make_shared<ConnectionEntry>(request));
        watchers->traffic_changed(entries);
        // Nothing was taken while 8193 connections changed. Counters at position 0 mean that
        // neither a resync nor a number of lost items came first.
        EXPECT_EQ(drain(*watched.items).find(R"({"counters":[{"id":)"), 0);
        co_return;
    }());
}

// Else it gets the rates of the last one again.
TEST(TrafficWatch, GivesALateReaderAWholeSecond) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
        ConnectionTable table(scope);
        const auto watched = watch_traffic(std::make_shared<TrafficRates>(table), {});
        for (int i = 0; i < 3; ++i) {
            co_await watched.items->wait();
            // The reader takes an item 1 ms after it is ready. If the second were counted from the
            // item, the next would come 999 ms after the taking and fail the check below.
            co_await sleep(std::chrono::milliseconds(1));
            const auto taken = Clock::now();
            EXPECT_TRUE(watched.items->take());
            co_await watched.items->wait();
            EXPECT_GE(Clock::now() - taken, std::chrono::seconds(1));
        }
    }());
}

}  // namespace
}  // namespace torvale
