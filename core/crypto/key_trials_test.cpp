/*
 * Checks that a flood of long searches from strangers is turned away after a while, yet neither
 * holds up a known address nor strangers who get a place in time. A latch keeps the searches from
 * ending, so the test itself decides when places become free.
 */
#include "crypto/key_trials.h"

#include <gtest/gtest.h>

#include <latch>

#include "async/task_set.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

TEST(KeyTrials, HearKnownAddressesWhileStrangersWait) {
    Runtime().run([]() -> Task<> {
        const IpAddress user = *IpAddress::parse("192.0.2.1"),
                        stranger = *IpAddress::parse("192.0.2.2");
        // Such a search costs 1000 * (1 + 500 / 500) = 2000 keys, far above the 200 that run at
        // once on the calling thread, so it needs a place and a thread.
        constexpr size_t kKeys = 1000, kHello = 500;
        KeyTrials trials;
        trials.remember(user);
        std::latch may_end(1);
        const auto search = [&may_end] {
            may_end.wait();
            return true;
        };
        TaskSet<bool> searches;
        // 48 of the 60 take all places, and two of those block both threads at the latch. The
        // other 12 give up after two seconds, and as no search can end before then, their refusals
        // come out first.
        for (int i = 0; i < 60; ++i)
            searches.start(trials.find(stranger, kKeys, kHello, search));
        size_t refused = 0;
        for (; refused < 12; ++refused)
            EXPECT_FALSE((co_await searches.next()).second);
        // All places are still taken, but a known address needs none and only waits for a thread.
        searches.start(trials.find(user, kKeys, kHello, search));
        for (int i = 0; i < 100; ++i)  // who come at once, but soon get their turn
            searches.start(trials.find(stranger, kKeys, kHello, search));
        // Far shorter than the two seconds of patience, so the 100 are still waiting when the
        // latch opens.
        co_await sleep(10ms);
        may_end.count_down();
        while (searches.is_owed())
            EXPECT_TRUE((co_await searches.next()).second);
    }());
}

}  // namespace
}  // namespace torvale
