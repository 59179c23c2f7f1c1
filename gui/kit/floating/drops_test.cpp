#include "kit/floating/drops.h"

#include <gtest/gtest.h>

#include <cmath>

namespace torvale {
namespace {

constexpr Rect kControl{240, 300, 130, 40};

double apart(Rect a, Rect b) {
    return std::max({std::abs(a.x - b.x), std::abs(a.y - b.y), std::abs(a.right() - b.right()),
                     std::abs(a.bottom() - b.bottom())});
}

TEST(Drops, BeginAtTheControlAndGoOnFromWhereTheyAre) {
    for (const Rect menu : {Rect{190, 292, 180, 148}, Rect{190, 100, 180, 346}}) {
        const Goo first = Drops::opening(menu, kControl, 0).shape;
        EXPECT_LT(apart(first.pill, kControl), 1e-9);
        EXPECT_EQ(first.pane.center(), kControl.center());
        EXPECT_NEAR(first.pane.height, 0.41 * 40, 1e-9);
        EXPECT_LT(apart(Drops::opening(menu, kControl, 2).shape.pane, menu), 0.01);

        for (const double opened : {0.03, 0.1, 0.2, 0.4, 3.0}) {
            const Goo open = Drops::opening(menu, kControl, opened).shape;
            const Goo called_back = Drops::closing(menu, kControl, opened, 0).shape;
            EXPECT_LT(apart(open.pane, called_back.pane), 0.5) << opened;
            EXPECT_NEAR(open.radius, called_back.radius, 0.5) << opened;
            const Goo last = Drops::closing(menu, kControl, opened, Drops::closes_in).shape;
            EXPECT_LT(apart(last.pill, kControl), 1e-6) << opened;
        }
    }
}

TEST(Goo, JoinsWhatIsNearAndNothingElse) {
    const Rect pane{0, 0, 100, 100};
    const auto joins = [&](double away) {  // in the middle between both
        const Rect pill{100 + away, 40, 20, 20};
        return Goo{pane, 20, pill, 28}.outline().holds({100 + away / 2, 50});
    };
    EXPECT_TRUE(joins(4));
    EXPECT_TRUE(joins(10));
    EXPECT_FALSE(joins(40));
    EXPECT_FALSE((Goo{pane, 20, {104, 40, 20, 20}, 0}.outline().holds({102, 50})));
    const Goo within{pane, 20, {45, 45, 10, 10}, 28};
    EXPECT_GE(within.depth(), 0);
    EXPECT_EQ(within.outline(), Path::box(pane, 20));
}

}  // namespace
}  // namespace torvale
