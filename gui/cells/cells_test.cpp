/*
 * Tests when a Watch calls its reaction: for changes of the value it computes, in order, and also
 * when the reaction itself changes cells or ends the watch.
 */
#include <gmock/gmock.h>

#include "cells/watch.h"

namespace torvale {
namespace {

using testing::ElementsAre;

TEST(Watch, FollowsWhatWasMadeOfCellsAndNothingElse) {
    Cell<int> width = 500, height = 700;
    Cell<bool> with_height = false;
    std::vector<int> seen;
    auto look = [&] { return *width / 100 + (*with_height ? *height : 0); };
    auto watch = std::make_unique<Watch>(look, [&](int value) { seen.push_back(value); });
    width = 501;   // makes no difference
    height = 800;  // isn't looked at yet
    width = 600;
    with_height = true;
    height = 900;
    // 600 / 100 is 6, then 800 and 900 are added; 501 / 100 stays 5, the value seen at the start.
    EXPECT_THAT(seen, ElementsAre(6, 806, 906));
    watch.reset();
    height = 1000;
    EXPECT_EQ(seen.size(), 3);
}

TEST(Watch, MayChangeCellsAndEndItself) {
    Cell<int> wish = 0, done = 0;
    Watch watch;
    watch = Watch([&] { return *wish; },
                  [&](int value) {
                      done = value;
                      // The assignment reacts before it returns, so 1 leads through 2 to 3 in
                      // nested calls, and there the watch ends itself.
                      if (value < 3) wish = value + 1;
                      if (value == 3) watch = {};
                  });
    wish = 1;
    EXPECT_EQ(*done, 3);
    wish = 7;
    EXPECT_EQ(*done, 3);
}

TEST(Watch, ThoseOfOneCellReactInTheOrderInWhichTheyBegan) {
    Cell<int> cell;
    std::vector<int> order;
    std::vector<Watch> watches;
    for (int round = 0; round < 2; ++round) {  // the second one takes the first one's memory
        watches.clear(), order.clear();
        for (int i = 0; i < 5; ++i)
            watches.emplace_back([&] { return *cell; }, [&order, i](int) { order.push_back(i); });
        // The value has to differ, or nobody would be told.
        cell = *cell + 1;
        cell = *cell + 1;
        EXPECT_THAT(order, ElementsAre(0, 1, 2, 3, 4, 0, 1, 2, 3, 4));
    }
}

}  // namespace
}  // namespace torvale
