/*
 * Checks `next_that_way` on a small layout of uneven rows. The start is among the candidates and
 * must not be found.
 */
#include "toolkit/view/focus.h"

#include <gtest/gtest.h>

namespace torvale {
namespace {

TEST(Focus, GoesToTheNearestOneThatWay) {
    //   0   1
    //  [2 ] 3
    //   4      5
    const std::vector<Rect> areas{{0, 0, 40, 40},   {60, 0, 40, 40},  {0, 50, 50, 40},
                                  {60, 55, 40, 40}, {0, 100, 40, 40}, {120, 100, 40, 40}};
    // 99 stands for no result.
    const auto from = [&](size_t start, std::string_view arrow) {
        return int(next_that_way(arrow, areas[start], areas).value_or(99));
    };
    EXPECT_EQ(from(2, "Up"), 0);
    EXPECT_EQ(from(2, "Down"), 4);
    EXPECT_EQ(from(2, "Right"), 3);
    EXPECT_EQ(from(3, "Up"), 1);
    EXPECT_EQ(from(3, "Down"), 99);  // nothing is straight below
    // Area 5 begins at 100, below area 3's end at 95, which is allowed sideways.
    EXPECT_EQ(from(3, "Right"), 5);
    EXPECT_EQ(from(5, "Left"), 4);
    EXPECT_EQ(from(0, "Left"), 99);
}

}  // namespace
}  // namespace torvale
