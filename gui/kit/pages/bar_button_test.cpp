#include "kit/pages/bar_button.h"

#include <gtest/gtest.h>

#include <cmath>
#include <utility>
#include <vector>

#include "kit/glyphs/glyphs.h"
#include "kit/pages/page.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

struct Opened {
    size_t key;
    View child;
};

struct Window {
    Cell<size_t> pages = 1;
    std::vector<BarButton> buttons;  // of each page
    Stage stage;

    explicit Window(std::vector<BarButton> all)
        : buttons(std::move(all)), stage([this] {
              std::vector<View> open;
              for (size_t i = 0; i < *pages; ++i)
                  open.push_back(Opened{i, Page{.bar = {.lead = buttons[i]}}});
              return Pages{.on_back = [this] { pages = 1; }, .children = open};
          }) {}

    std::vector<uint8_t> button() {  // all but its edge
        Picture part;
        part.record({30, 30}, 2, [&](Canvas& canvas) { canvas.picture(stage.shown, {-27, -21}); });
        return part.bytes();
    }
};

TEST(BarButton, StaysWhereTheNextPageHasItToo) {
    int first = 0, second = 0;
    Window w({{"Back", glyphs::back, [&] { ++first; }}, {"Back", glyphs::back, [&] { ++second; }}});
    const auto rest = w.button();
    const auto stays = [&] {
        w.stage.wait(0.03);
        EXPECT_TRUE(w.stage.is_painted_right());
        EXPECT_EQ(w.button(), rest);
    };
    w.pages = 2;
    for (int i = 0; i < 5; ++i)
        stays();
    w.stage.tap(Role::button, "Back");  // there is one to be found, that of the page that comes
    EXPECT_TRUE(first == 0 && second == 1);
    w.stage.wait(2);
    EXPECT_EQ(w.button(), rest);

    w.stage.drag({100, 400}, {200, 0}, 0.2, false);
    stays();
    w.stage.ui.input({Input::release, {300, 400}});
    for (int i = 0; i < 5; ++i)
        stays();
    w.stage.tap(Role::button, "Back");
    EXPECT_TRUE(first == 1 && second == 1);
    w.stage.wait(2);
    EXPECT_TRUE(std::isinf(w.stage.ui.due()) && w.button() == rest);
}

TEST(BarButton, MeltsIntoAnother) {
    Window w({{"Back", glyphs::back, [] {}}, {"Refresh", glyphs::refresh, [] {}}});
    const auto before = w.button();
    w.pages = 2;
    w.stage.wait(0.1);
    EXPECT_TRUE(w.stage.is_painted_right());
    const auto midway = w.button();
    w.stage.wait(2);
    EXPECT_TRUE(midway != before && midway != w.button() && w.button() != before);

    w.stage.ui.still = true;  // then it's there at once
    w.pages = 1;
    w.stage.frame();
    EXPECT_EQ(w.button(), before);
}

}  // namespace
}  // namespace torvale
