/*
 * Plays input to controls on a Stage, moves time on with wait, and compares the picture, the
 * access tree or a value of a box. Views given as lambdas read Cells, so that a changed Cell shows
 * on the stage that is already there. Each test makes its own stages. Where motion matters, a test
 * looks once on the way and again after it has settled.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kit/controls/activity.h"
#include "kit/controls/button.h"
#include "kit/controls/key_target.h"
#include "kit/controls/list.h"
#include "kit/controls/switch.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

// The numbers fit 14 * 0.55x / (14 + 0.55x), which nears 14 without reaching it: 100 gives 770 /
// 69 = 11.16, and 14 / 0.55 gives 196 / 28 = 7, half of the limit.
TEST(RubberBand, GivesWayLessAndLess) {
    EXPECT_EQ(rubber_band(0, 14), 0);
    EXPECT_NEAR(rubber_band(100, 14), 11.16, 0.01);
    EXPECT_EQ(rubber_band(-100, 14), -rubber_band(100, 14));
    EXPECT_DOUBLE_EQ(rubber_band(14 / 0.55, 14), 7);
}

TEST(Controls, AreToldToWhoDoesNotSeeThem) {
    const auto act = [] {};
    // Without a name, a row is called by its title and value, as in "Theme, Dark". With one, the
    // rest of the title, the subtitle and the trail follow in brackets. `on` makes a row a toggle,
    // and ReadAs puts one text in place of the two inside it.
    const Stage stage(Column{
        .children = {
            SectionTitle{"General", {}, RoundButton{"Refresh", glyphs::refresh, act}},
            Group{{ListRow{.title = Text{"Theme"}, .trail = options("Dark"), .on_tap = act},
                   ListRow{.name = "Berlin",
                           .title = Text{"Berlin (2x)"},
                           .subtitle = Text{"busy"},
                           .trail = Text{"73 ms"},
                           .selected = true,
                           .on_tap = act},
                   ListRow{.name = "Start", .title = Text{"Start"}, .on = true, .on_tap = act}}},
            FilledButton{"Save"}, Activity{},
            ReadAs{"2 MB left", Row{.children = {Text{"2"}, Text{"MB"}}}}}});
    EXPECT_EQ(stage.ui.access().text(),
              "window\n"
              "  heading \"General\"\n"
              "  button \"Refresh\"\n"
              "  button \"Theme, Dark\"\n"
              "  button \"Berlin\" ((2x), busy, 73 ms) checked\n"
              "  toggle \"Start\" checked\n"
              "  button \"Save\" disabled\n"
              "  progress\n"
              "  text \"2 MB left\"\n");
}

// The stage's lambda holds `this`, so an object mustn't be copied or moved. `on` and `asked` stand
// before the stage to exist by the time it is made.
struct Toggled {
    Cell<bool> on = false;
    int asked = 0;
    Stage stage{[this] {
                    return ListRow{
                        .name = "Start", .on = *on, .on_tap = [this] { on = !*on, ++asked; }};
                },
                {200, 56}};
    void drag(double by) { stage.drag({140, 28}, {by, 0}, 0.5), stage.wait(1); }
    Box& it() const { return *stage.ui.uppermost({140, 28}); }
    double place() const { return it().value("place"); }
};

TEST(Switch, FollowsADragAndAsksWhenItIsPastTheMiddle) {
    Toggled t;
    // 9 falls short of the middle and springs back, while 12 gets past it.
    t.drag(9);
    EXPECT_EQ(t.asked, 0);
    EXPECT_NEAR(t.place(), 0, 0.01);
    t.drag(12);
    EXPECT_TRUE(*t.on);
    EXPECT_NEAR(t.place(), 1, 0.01);
    t.stage.ui.input({.kind = Input::key, .text = "Tab"});
    t.stage.ui.input({.kind = Input::key, .text = "Space"});
    t.stage.wait(0.1);
    EXPECT_FALSE(*t.on);
    EXPECT_TRUE(t.place() > 0 && t.place() < 1);
    t.stage.wait(1);
    // Infinity means that nothing more is due: the motion has really ended and doesn't go on
    // unseen.
    EXPECT_TRUE(std::isinf(t.stage.ui.due()));
}

TEST(Switch, ReturnsWhenNobodyAgrees) {
    // on_tap changes nothing and the value stays false, so the switch has to glide back by itself
    // after the drag.
    Stage stage(Switch{false, [] {}}, {100, 40});
    stage.drag({10, 16}, {20, 0}, 0.5);
    Box& it = *stage.ui.uppermost({10, 16});
    EXPECT_GT(it.value("place"), 0.9);
    stage.wait(0.1);
    EXPECT_TRUE(it.value("place") < 0.9 && stage.is_painted_right());
    stage.wait(1);
    EXPECT_NEAR(it.value("place"), 0, 0.01);
}

TEST(Controls, DoNothingWhileTheyAreDisabled) {
    Cell<bool> enabled = true;
    int asked = 0;
    // Gives an empty function while disabled. The views below call it whenever they are built, so
    // the change reaches a control that is being held.
    const auto act = [&] { return *enabled ? [&] { ++asked; } : std::function<void()>(); };
    const std::pair<Role, View> controls[] = {
        {Role::toggle, [&] { return ListRow{.name = "It", .on = false, .on_tap = act()}; }},
        {Role::button, [&] { return Press{.name = "It", .on_tap = act(), .child = Gap{40}}; }},
        {Role::tab, [&] { return KeyTarget{.name = "It", .on_tap = act(), .role = Role::tab}; }},
    };
    for (const auto& [role, control] : controls) {
        enabled = true;
        Stage stage(control, {52, 32});
        const Picture idle = stage.shown;
        stage.ui.input({.kind = Input::key, .text = "Tab"});
        stage.ui.input({Input::press, {10, 16}});
        stage.wait(0.5);
        enabled = false;  // while it's held
        stage.wait(0.5);
        stage.ui.input({Input::release, {10, 16}});
        stage.tap(role, "It");
        stage.ui.input({.kind = Input::key, .text = "Enter"});
        stage.wait(1);
        // The count is shared by all the controls and isn't reset, so 0 means that no release, tap
        // or key got through to any of them.
        EXPECT_EQ(asked, 0);
        enabled = true;
        stage.ui.input({Input::press, {200, 200}});  // takes the ring away
        stage.wait(1);
        EXPECT_TRUE(stage.shown == idle) << int(role);
    }
}

TEST(Elastic, SwellsFullyEvenAfterAShortTap) {
    Stage stage(
        Frame{.left = 50,
              .top = 50,
              .child = Elastic{.child = Press{.name = "Tap", .on_tap = [] {}, .child = Gap{200}}}});
    Box& elastic = *stage.ui.find("Tap").parent;
    stage.ui.tap("Tap");
    double most = 0;
    // Goes through a second frame by frame to catch the peak, which comes after the tap is over.
    // The sixth frame also checks the painting in mid-motion.
    for (int i = 0; i < 60; ++i) {
        stage.wait(1.0 / 60);
        most = std::max(most, elastic.value("lift"));
        if (i == 5) EXPECT_TRUE(stage.is_painted_right());
    }
    EXPECT_GT(most, 0.975);
    stage.wait(1);
    EXPECT_NEAR(elastic.value("lift"), 0, 0.01);
    EXPECT_TRUE(std::isinf(stage.ui.due()));
}

// The rows of a long list are painted as pictures, which mustn't cover each other's lines.
TEST(ListRow, HasItsLineInALongListToo) {
    const auto count_lines = [](int rows) {
        const std::vector<View> same(rows, ListRow{.title = Text{"Tokyo"}});
        const auto pixels =
            Stage(Scroll{.children = {Group{same}}}, {420, 400}, 1.25).shown.bytes();
        int lines = 0;
        // At a scale of 1.25 the picture is 525 by 500 pixels of 4 bytes. This walks down pixel
        // column 400, to the right of the short title, and reads the second byte of each. A
        // covered line lowers the count, and one spread over two pixel rows raises it.
        for (size_t y = 0; y < 500; ++y)
            lines += pixels[4 * (525 * y + 400) + 1] != 0xFF;
        return lines;
    };
    EXPECT_EQ(count_lines(20), 7);
    EXPECT_EQ(count_lines(40), 7);
}

TEST(ListRow, LeavesAShortTitleAsItIsAndHalfOfTheRowToALongOne) {
    const std::string much(80, 'x');
    const auto width_of_title = [&](std::string title) {
        const Stage stage(ListRow{.title = Text{title}, .trail = Text{much}}, {340, 60});
        return stage.find(Role::text, title).size.width;
    };
    EXPECT_EQ(width_of_title("Short"), text_width("Short", type::body));
    // Sides and gap leave 340 - 40 - 16 = 284, so the title gets 142. Its extra x lets find tell
    // it from the trail.
    EXPECT_EQ(width_of_title(much + "x"), (340 - 2 * 20 - 16) / 2);
}

TEST(SectionTitle, HasALongNoteBelowIt) {
    const std::string note = "There was no answer. Check your network, then try again";
    for (const double width : {700, 500, 300}) {
        const Stage stage(SectionTitle{"Remaining data", {.text = note}, Gap{36}}, {width, 150});
        const Box &title = stage.find(Role::heading, "Remaining data"),
                  &said = stage.find(Role::text, note);
        const bool is_below = said.origin().y >= title.origin().y + title.size.height;
        // Only at 300 does the note move below; at the wider two it stays beside the title, which
        // keeps its full width in all three.
        EXPECT_EQ(is_below, width == 300) << width;
        EXPECT_EQ(title.size.width, text_width("Remaining data", type::headline));
    }
}

TEST(ListRow, ChangesItsValueWithoutATrace) {
    Cell<std::string> value{"Follow system"};
    Stage stage([&] { return ListRow{.title = Text{"Language"}, .trail = options(*value)}; },
                {340, 60});
    // Goes to a shorter value and back to the longer one, so that remains of either would differ
    // from a fresh stage.
    for (const char* next : {"English", "Follow system"}) {
        value = next;
        stage.wait(1);
        const Stage fresh(ListRow{.title = Text{"Language"}, .trail = options(next)}, {340, 60});
        EXPECT_TRUE(stage.shown == fresh.shown) << next;
    }
}

}  // namespace
}  // namespace torvale
