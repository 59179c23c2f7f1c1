/*
 * Drives sheets and containers through a simulated window and checks where they lie, how they move
 * and that the home page comes back afterwards. Each test puts its opener into `Window::open`,
 * taps a home row to run it, then lets the stage's time pass. Rows are found again by name, so the
 * place of a row tells where its sheet is.
 */
#include "kit/floating/sheet.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kit/controls/list.h"
#include "kit/floating/container.h"
#include "kit/layers/floats.h"
#include "kit/pages/page.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

// Rows are named by the title and their index from 0, so two rows of "First" are First0 and
// First1; the tests look them up by that.
View page_of(std::string title, int rows, std::function<void()> on_tap = {}) {
    std::vector<View> all{Gap{35}};
    for (int i = 0; i < rows; ++i)
        all.push_back(
            ListRow{.name = title + std::to_string(i), .title = Text{title}, .on_tap = on_tap});
    return Page{.bar = {.title = Heading{title}}, .children = all};
}

// `open` is read when a home row is tapped, so a test can assign it after construction, but before
// the first tap. `floats` and `size` stand before `stage`, whose initializer uses both. The lambda
// in it holds `this`, so a Window has to stay where it was made.
struct Window {
    std::function<void()> open;
    Floats floats;
    Size size;
    Stage stage{floats.over(page_of("Home", 4, [this] { open(); })), size};

    explicit Window(Size size = {420, 720}) : size(size) {}
    Rect place(std::string_view name) const {
        const Box& box = stage.ui.find(name);
        return box.area().moved(box.origin());
    }
    bool has(std::string_view name) const {
        return stage.ui.access().find(Role::button, name) != nullptr;
    }
    void tap(std::string_view name) { stage.tap(Role::button, name), stage.wait(1.5); }
    void escape() {
        stage.ui.input({.kind = Input::key, .text = "Escape"});
        stage.wait(1.5);
    }
};

TEST(Sheet, GrowsWithItsPagesAndGoesBackStepByStep) {
    Window w;
    const View second = page_of("Second", 6);
    w.open = [&] {
        open_sheet(SheetKind::bottom, page_of("First", 2, [&] { open_sheet({}, second); }));
    };
    w.tap("Home0");
    EXPECT_FALSE(w.has("Home1"));
    EXPECT_NEAR(w.place("First1").bottom(), 720 - 20, 1);
    const double low = w.place("First0").y;
    w.stage.tap(Role::button, "First0");
    w.stage.wait(0.05);
    EXPECT_TRUE(w.stage.is_painted_right());
    const double between = w.place("Second0").y;
    w.stage.wait(1.5);
    const double high = w.place("Second0").y;
    // Just after the tap the sheet is still growing, clearly away from both heights.
    EXPECT_LT(between, low - 10);
    EXPECT_GT(between, high + 10);
    // Six rows in place of two are four more, at 53 each, so the first one ends up 212 higher.
    EXPECT_NEAR(low - high, 4 * 53, 1);
    w.escape();
    EXPECT_NEAR(w.place("First0").y, low, 1e-6);
    w.stage.ui.input({Input::press, {200, 40}}), w.stage.ui.input({Input::release, {200, 40}});
    w.stage.wait(1.5);
    EXPECT_TRUE(w.has("Home1") && std::isinf(w.stage.ui.due()) && w.stage.is_painted_right());
}

TEST(Sheet, LiesAtTheSideAndCanBePulledOut) {
    for (const auto& [window, width] :
         {std::pair{800, 360}, {1000, 400}, {1600, 560}, {300, 300}}) {
        Window w({double(window), 400});
        w.open = [&] { open_sheet(SheetKind::side, page_of("Side", 2)); };
        w.tap("Home0");
        EXPECT_EQ(w.place("Side0").width, width - 2 * 20);
        EXPECT_EQ(w.place("Side0").right(), window - 20);
        const Point bar{window - 100.0, 30};
        // Both drags cover the same 80; only the speed differs, 80 a second here and 1600 below.
        w.stage.drag(bar, {80, 0}, 1);  // too little
        w.stage.wait(1.5);
        EXPECT_EQ(w.place("Side0").right(), window - 20);
        w.stage.drag(bar, {80, 0}, 0.05);  // thrown
        w.stage.wait(1.5);
        EXPECT_TRUE(w.has("Home1"));
    }
}

TEST(Container, EndsAsThePageAndAsItBegan) {
    Window w;
    const View page = page_of("Opened", 3);
    w.open = [&] { open_container(page); };
    w.stage.wait(0.1);
    const auto before = w.stage.shown.bytes();
    const auto rests = [&] {
        w.stage.wait(1.5);
        EXPECT_TRUE(std::isinf(w.stage.ui.due()) && w.stage.is_painted_right());
        return w.stage.shown.bytes();
    };
    // Not `Window::tap`, which would wait 1.5 seconds and miss the picture on the way.
    w.stage.ui.tap("Home2");
    w.stage.wait(0.1);
    EXPECT_TRUE(w.stage.is_painted_right());
    EXPECT_TRUE(rests() == Stage(page).shown.bytes());
    // Something shown above the open container, and taken away again, must leave its picture as it
    // is.
    const size_t hint = w.floats.show(Gap{0}, w.stage.ui.access().box.lock().get());
    EXPECT_TRUE(rests() == Stage(page).shown.bytes());
    w.floats.drop(hint);
    w.stage.drag({100, 400}, {60, 0}, 1);  // too little
    EXPECT_TRUE(rests() == Stage(page).shown.bytes());
    w.stage.drag({100, 60}, {5, 220}, 0.3);
    EXPECT_TRUE(rests() == before);
    w.stage.ui.tap("Home1");
    w.stage.wait(0.08);
    w.escape();                                                            // half way
    w.stage.ui.input({Input::press}), w.stage.ui.input({Input::release});  // no focus ring
    EXPECT_TRUE(rests() == before);
}

}  // namespace
}  // namespace torvale
