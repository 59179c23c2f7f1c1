#include "kit/pages/dock.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kit/glyphs/glyphs.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

TEST(Dock, FollowsTheMouseAndForgetsIt) {
    Stage stage(Dock{.items = {{"Home", glyphs::dashboard}, {"Settings", glyphs::gear}},
                     .on_select = [](size_t) {}},
                {300, 100});
    const auto shown_with = [&](std::optional<Point> mouse) {
        stage.ui.hover(mouse);
        stage.wait(0.1);
        EXPECT_TRUE(stage.is_painted_right());
        stage.wait(2);
        EXPECT_TRUE(std::isinf(stage.ui.due()));
        return stage.shown.bytes();
    };
    const auto alone = shown_with({});
    const auto over_other = shown_with(Point{130, 30});
    EXPECT_NE(over_other, alone);
    EXPECT_EQ(stage.ui.find("Dock").value("lens"), 0);
    EXPECT_NE(shown_with(Point{70, 30}), over_other);
    EXPECT_NEAR(stage.ui.find("Dock").value("lens"), 0.2 * (70 - 51) / Dock::cell, 1e-3);
    EXPECT_EQ(shown_with({}), alone);
}

TEST(Dock, ShrinksAndThenCutsLongNames) {
    const auto shown_with = [](std::string name, double width = 300) {
        return Stage(Dock{.items = {{"Home", glyphs::dashboard}, {std::move(name), glyphs::gear}},
                          .on_select = [](size_t) {}},
                     {width, 100})
            .shown.bytes();
    };
    const std::string name = "Settings of everything";
    constexpr double first = Dock::cell;  // only that name is in sight
    EXPECT_NE(shown_with(name, first), shown_with("Settings", first));
    EXPECT_EQ(shown_with(name, first), shown_with(name + " there is", first));
    EXPECT_EQ(shown_with(name + " there is"), shown_with(name + " there is, and more"));
}

}  // namespace
}  // namespace torvale
