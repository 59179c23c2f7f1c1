/*
 * Plays taps, drags, wheel turns, keys and the passing of time on a Stage, then looks at where
 * boxes are, what was tapped and whether the picture is right. Views built from a Cell follow its
 * changes, which show after the next frame or wait. Many tests end by asking that ui.due() is
 * infinite: no motion may go on wanting frames once things rest. Places and sizes are worked out
 * from rows 50 high in a window 420 wide.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/pages.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/roaming.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/boxes/text.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

struct Entry {  // a row that can be tapped
    int key;
    // May be null as long as nobody taps the row, since the handler counts through it without a
    // check. Otherwise the number has to outlive the stage.
    int* tapped;
    View build() const {
        const std::string name = "Row " + std::to_string(key);
        // The handler copies the pointer instead of capturing this, so it doesn't depend on how
        // long the Entry that built it lives.
        return Press{.name = name,
                     .on_tap = [tapped = tapped] { ++*tapped; },
                     .child = Frame{
                         .width = fill, .height = 50, .color = theme().card, .child = Text{name}}};
    }
};

// Gives a function a key, so that Pages can match a page with the one it showed before, even
// though the list is built anew.
struct Leaf {
    int key;
    std::function<View()> make;
    View build() const { return make(); }
};

View rows(const std::vector<int>& numbers, int* tapped) {
    std::vector<View> rows;
    for (int number : numbers)
        rows.push_back(Entry{number, tapped});
    return Scroll{.side = 0, .children = rows};
}

std::vector<int> count_to(int last) {
    std::vector<int> numbers;
    for (int i = 1; i <= last; ++i)
        numbers.push_back(i);
    return numbers;
}

TEST(Press, IsReachedByKeysAndComesToRest) {
    int tapped = 0;
    Stage stage(Column{
        .children = {Gap{30}, Press{.name = "Go", .on_tap = [&] { ++tapped; }, .child = Gap{50}}}});
    stage.ui.input({.kind = Input::key, .text = "Tab"});
    EXPECT_TRUE(stage.ui.find("Go").focused() && stage.is_painted_right());
    stage.ui.input({.kind = Input::key, .text = "Enter"});
    EXPECT_EQ(tapped, 1);

    // Go is 50 by 50 and starts at y = 30, so {20, 50} is on it and {300, 50} isn't. A release out
    // there must not count as a tap.
    stage.ui.input({Input::press, {20, 50}});
    EXPECT_TRUE(stage.is_painted_right());
    stage.ui.input({Input::release, {300, 50}});  // beside it: taken back
    stage.wait(0.1);
    // The pressed look fades out by and by: a tenth of a second after the release some of it is
    // left.
    EXPECT_GT(stage.ui.find("Go").value("down"), 0.1);
    EXPECT_TRUE(stage.is_painted_right());
    stage.wait(2);
    EXPECT_EQ(tapped, 1);
    EXPECT_TRUE(std::isinf(stage.ui.due()));
}

// The second press of a double click means only what was there at the first.
TEST(Press, IsntMetByAClickThatMeantAnother) {
    Cell<bool> is_open;
    int again = 0, below = 0;
    const auto button = [](std::string name, std::function<void()> act) {
        return Press{.name = std::move(name), .on_tap = std::move(act), .child = Gap{100}};
    };
    Stage stage([&] {
        // Menu covers List at the same place, so the clicks at {50, 50} would reach Menu as soon
        // as the first one has opened it.
        return Stack{
            .children = {button("List", [&] { ++below, is_open = true; }),
                         when(*is_open, Frame{.child = button("Menu", [&] { ++again; })})}};
    });
    const auto click = [&](double after) {
        stage.frame(after);
        stage.ui.input({.kind = Input::press, .at = {50, 50}});
        stage.ui.input({.kind = Input::release, .at = {50, 50}});
        stage.frame();
    };
    click(1);
    for (int i = 0; i < 2; ++i)
        click(0.15);
    // The two quick clicks are lost altogether: they neither tap Menu nor fall through to List,
    // which has counted just the first one.
    EXPECT_EQ(below, 1);
    EXPECT_EQ(again, 0);
    click(0.3);  // by now it's meant
    EXPECT_EQ(again, 1);
    // Two quick clicks on a button that was there for both count twice: again goes from 1 to 2
    // here and to 3 with the next.
    click(1);
    click(0.12);  // it's the same one
    EXPECT_EQ(again, 3);
}

TEST(Press, ShowsTheFocusOnlyToWhoMovesItByKeys) {
    Stage stage(Column{.children = {Press{.name = "Go", .on_tap = [] {}, .child = Gap{50}}}});
    stage.tap(Role::button, "Go");
    // The keys go to one stage in turn, so Tab has to come last: the focus it shows would still be
    // there for the others.
    for (const char* key : {"Escape", "PageDown", "Tab"}) {
        stage.ui.input({.kind = Input::key, .text = key});
        EXPECT_EQ(stage.ui.find("Go").focused(), std::string_view(key) == "Tab") << key;
    }
}

TEST(Press, IsPaintedOnWholePixelsOfAnyScale) {
    std::vector<View> rows;
    for (const char* name : {"1", "2", "3"})
        rows.push_back(Press{.name = name,
                             .on_tap = [] {},
                             .child = Frame{.width = 83, .height = 47, .color = theme().card}});
    // Rows are 47 high with gaps of 3, so the second starts at 50, which is 62.5 pixels at a scale
    // of 1.25. The widths give fractions too: 83 * 1.25 = 103.75. Edges like these must not leave
    // traces when a press is repainted.
    for (const double scale : {1.25, 1.75}) {
        Stage stage(Column{.gap = 3, .children = rows}, {101, 203}, scale);
        for (const char* name : {"1", "2", "3"}) {
            stage.tap(Role::button, name);
            EXPECT_TRUE(stage.is_painted_right()) << name << " at scale " << scale;
        }
    }
}

TEST(Scroll, KeepsItsPlaceWhenRowsComeInAbove) {
    int tapped = 0;
    Cell<std::vector<int>> numbers = count_to(2000);
    Stage stage([&] { return rows(*numbers, &tapped); });
    stage.ui.input({Input::wheel, {200, 400}, 3000});
    stage.wait(1);
    // Row 65 begins 64 * 50 = 3200 into the list, so the wheel has brought it into sight.
    Box* row = &stage.ui.find("Row 65");
    const Point at = row->origin();
    // The new row pushes the others down by 50. For Row 65 to stay where it is, the list has to
    // scroll on by as much.
    numbers.edit([](auto& all) { all.insert(all.begin(), 0); });
    stage.wait(0.1);
    // Compares addresses: the row has to keep its very box, not get an equal new one, or its state
    // would be lost.
    EXPECT_EQ(&stage.ui.find("Row 65"), row);
    EXPECT_EQ(row->origin(), at);
    EXPECT_TRUE(stage.is_painted_right());
}

TEST(Scroll, FollowsOneDragAfterTheOther) {
    int tapped = 0;
    Stage stage(rows(count_to(2000), &tapped));
    const double start = stage.ui.find("Row 14").origin().y;
    for (int i = 0; i < 3; ++i)
        stage.drag({200, 400}, {0, -110}, 0.2);
    // Each drag is 110 long, of which the first 10 go into telling its direction. That leaves 100
    // apiece, 300 for the three, and the list must have gone further than that.
    EXPECT_LT(stage.ui.find("Row 14").origin().y, start - 3 * 100);
    EXPECT_EQ(tapped, 0);
}

TEST(Scroll, FollowsADragRightAfterTheTapThatHasBroughtIt) {
    int tapped = 0;
    Cell<bool> is_open;
    Stage stage([&]() -> View {
        if (*is_open) return rows(count_to(2000), &tapped);
        return Press{.name = "Open", .on_tap = [&] { is_open = true; }, .child = Gap{720}};
    });
    for (const bool finger : {false, true}) {
        // Closes the list again, so that the round with a finger starts from the Open button like
        // the one before.
        is_open = false;
        stage.wait(1);
        const auto hear = [&](Input::Kind kind, double y) {
            stage.ui.input({.kind = kind, .at = {200, y}, .time = stage.ui.now, .finger = finger});
            stage.wait(0.02);
        };
        hear(Input::press, 400), hear(Input::release, 400);
        // This press follows the tap within a fraction of a second. It may be too early to tap a
        // row, but it must still take hold of the list: going from 400 to 250 moves Row 1, which
        // is 50 high, out of sight.
        hear(Input::press, 400), hear(Input::drag, 350), hear(Input::drag, 250);
        hear(Input::release, 250);
        stage.wait(1);
        EXPECT_FALSE(stage.ui.access().find(Role::button, "Row 1")) << finger;
    }
    EXPECT_EQ(tapped, 0);
}

TEST(Scroll, LeavesRowsTheirBoxesWithoutKeysToo) {
    std::vector<View> rows;
    // These rows are bare Press views with no key of their own, unlike Entry. Scrolling past the
    // first few must not hand their boxes on to the rows that follow.
    for (int i = 1; i <= 30; ++i)
        rows.push_back(Press{.name = "Row " + std::to_string(i), .child = Gap{50}});
    Stage stage(Scroll{.children = rows});
    const Box* row = &stage.ui.find("Row 10");
    stage.ui.input({Input::wheel, {200, 400}, 200});
    stage.wait(1);
    EXPECT_EQ(&stage.ui.find("Row 10"), row);
}

// The thumb is seen a little longer than the list moves, which takes no frames.
TEST(Scroll, RestsBeforeItsThumbGoes) {
    int tapped = 0;
    Stage stage(rows(count_to(100), &tapped));
    stage.ui.input({Input::wheel, {200, 400}, 200});
    stage.wait(0.8);
    // The list has come to rest by now, so the next frame is due some time ahead, when the thumb
    // has to go, and not at once.
    EXPECT_GT(stage.ui.due(), stage.ui.now + 0.1);
    stage.wait(2);
    EXPECT_TRUE(std::isinf(stage.ui.due()) && stage.is_painted_right());
}

TEST(Scroll, HasAThumbThatCanBeTaken) {
    int tapped = 0;
    Stage stage(rows(count_to(100), &tapped));    // 5,000 high
    // At x = 415 the press is on the thumb at the right edge. The last argument keeps it held, so
    // the place is checked before the release further down.
    stage.drag({415, 20}, {0, 336}, 0.5, false);  // half of its way
    stage.frame();
    EXPECT_TRUE(stage.is_painted_right());
    EXPECT_TRUE(stage.ui.access().find(Role::button, "Row 55"));
    stage.ui.input({Input::release, {415, 356}});
    stage.wait(3);
    EXPECT_TRUE(std::isinf(stage.ui.due()) && stage.is_painted_right());
    EXPECT_EQ(tapped, 0);
}

TEST(Scroll, GoesOnByAPressBesideItsThumb) {
    int tapped = 0;
    Stage stage(rows(count_to(100), &tapped));
    stage.ui.input({Input::wheel, {200, 400}, 20});  // the thumb is seen then
    stage.wait(0.5);
    // Row 14 begins at 650 and Row 25 at 1200. One press must not go past the former, and two must
    // get as far as the latter; that Row 3, which ends at 150, is gone shows that the list has
    // moved at all.
    for (const char* row : {"Row 14", "Row 25"}) {
        stage.ui.input({Input::press, {415, 600}}), stage.ui.input({Input::release, {415, 600}});
        stage.wait(0.8);
        EXPECT_TRUE(stage.ui.access().find(Role::button, row)) << row;
        EXPECT_FALSE(stage.ui.access().find(Role::button, "Row 3"));
    }
    EXPECT_EQ(tapped, 0);
}

TEST(Themed, ChangesItsColoursGradually) {
    Theme blue;
    blue.page = {0x0000FF};
    // A function instead of a finished Frame: theme() is read whenever the page is built, so it
    // can give the colours in between.
    const View page = [] { return Frame{.width = fill, .height = fill, .color = theme().page}; };
    Cell<Theme> theme;
    Stage stage([&] { return Themed{*theme, page}; });
    const uint32_t before = stage.shown.pixels().at(9, 9);
    theme = blue;
    stage.frame();
    // The frame that brings the new theme still shows the old colour, as the change starts from
    // there instead of jumping.
    EXPECT_EQ(stage.shown.pixels().at(9, 9), before);
    stage.wait(0.1);
    const uint32_t midway = stage.shown.pixels().at(9, 9);
    EXPECT_NE(midway, before);
    EXPECT_TRUE(stage.is_painted_right());
    stage.wait(1);
    EXPECT_NE(stage.shown.pixels().at(9, 9), midway);
    // Fully opaque blue: the alpha is in the top byte, above the 0x0000FF of the theme.
    EXPECT_EQ(stage.shown.pixels().at(9, 9), 0xFF0000FF);
    EXPECT_TRUE(std::isinf(stage.ui.due()));
}

TEST(Tabs, ArePaintedWhileTheyChange) {
    for (const TabChange change : {TabChange::fade, TabChange::slide}) {
        Cell<size_t> shown = 0;
        Stage stage([&] {
            return Tabs{
                .shown = *shown,
                .change = change,
                .children = {Frame{.width = fill, .height = fill, .color = theme().card},
                             Frame{.width = fill, .height = fill, .color = theme().accent}}};
        });
        // There and back, so that a slide is seen in both directions. The two tabs differ in
        // colour, without which the digest couldn't tell that anything moves.
        for (const size_t tab : {1, 0}) {
            shown = tab;
            const uint64_t before = stage.shown.digest();
            stage.wait(0.1);
            EXPECT_NE(stage.shown.digest(), before);
            EXPECT_TRUE(stage.is_painted_right()) << int(change);
            stage.wait(1);
            EXPECT_TRUE(std::isinf(stage.ui.due()) && stage.is_painted_right()) << int(change);
        }
    }
}

TEST(Scroll, PaintsALongTextWithEmptyLinesWithoutComplaint) {
    testing::internal::CaptureStderr();
    // The stage has to be made while stderr is captured, as complaints would come from its layout
    // and painting.
    const Stage stage(Scroll{.children = std::vector<View>(31, Text{""})}, {100, 100});
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(Scroll, BringsEachRowIntoSightThatKeysReach) {
    int tapped = 0;
    Stage stage(rows(count_to(2000), &tapped));
    const auto key = [&](std::string_view name, int times) {
        // A second passes after each key, which gives the list time to finish moving before the
        // next.
        for (int i = 0; i < times; ++i)
            stage.ui.input({.kind = Input::key, .text = name}), stage.frame(1);
    };
    // 30 times Tab reaches Row 30 and 30 times Down Row 60; from there 59 times Up leads back to
    // Row 1, with the list at its very start.
    key("Tab", 30);
    key("Down", 30);
    EXPECT_TRUE(stage.find(Role::button, "Row 60").focused());
    key("Up", 59);
    EXPECT_TRUE(stage.find(Role::button, "Row 1").focused());
    EXPECT_EQ(stage.find(Role::button, "Row 1").origin().y, 0);
}

// The same press may tap a row, move the list or take the page away.
TEST(Pages, ShareGesturesWithWhatIsInThem) {
    int tapped = 0;
    Cell<std::vector<int>> route = std::vector{1, 2};
    Stage stage([&] {
        std::vector<View> pages;
        for (int page : *route)
            pages.push_back(Leaf{page, [&, page] {
                                     return page == 1 ? View(Gap{10}) : rows(count_to(50), &tapped);
                                 }});
        // Going back shortens the route, which builds Pages again without the last page. The page
        // that left the list is still shown until it has moved out.
        return Pages{.on_back = [&] { route.edit([](auto& all) { all.pop_back(); }); },
                     .children = pages};
    });
    const Point on_row{100, 420};
    const auto row = [&] { return stage.ui.find("Row 5").origin(); };
    const Point rest = row();

    // Mostly upwards, so the list takes the gesture and the page stays where it is.
    stage.drag(on_row, {3, -100}, 1, false);
    stage.wait(0.5);
    EXPECT_NEAR(row().y, rest.y - 90, 2);  // the first 10 tell the way
    stage.ui.input({Input::release, {103, 320}});

    stage.drag(on_row, {100, 5}, 1, false);
    stage.frame();
    // The pull counts from where the drag was taken to be sideways, 10 along: 100 - 10 = 90.
    EXPECT_EQ(row().x, 90);
    EXPECT_TRUE(stage.is_painted_right());
    stage.ui.input({Input::release, {200, 425}});
    stage.wait(1);
    // A pull of 90 is 0.21 of the width, and about 100 a second is 0.24 widths a second. That
    // makes 0.21 + 0.35 * 0.24 = 0.30, below the 0.4665 at which a page leaves.
    EXPECT_EQ(row().x, 0);  // it was slow: the page comes back

    stage.drag(on_row, {100, 5}, 1, false);
    // From 100 to -100 is a move of -200, or -210 from where the pull began. Past its place the
    // page gives way less and less, so it stands at -74.5 and not at -210.
    stage.ui.input({Input::drag, {-100, 420}});  // half the width past its place
    stage.frame();
    EXPECT_EQ(row().x, -74.5);
    EXPECT_TRUE(stage.is_painted_right());
    stage.wait(0.5);
    stage.ui.input({Input::release, {-100, 420}});
    stage.wait(1);
    EXPECT_EQ(row().x, 0);

    stage.drag(on_row, {}, 0.1, false);
    stage.ui.input({Input::drag, on_row + Point{12, 0}});  // a slip of the hand
    // The page is still in its place, so it would take a speed of 0.4665 / 0.35, about 1.33 widths
    // or 560 a second, to throw it out.
    stage.ui.input({Input::release, on_row + Point{12, 0}});
    stage.wait(1);
    EXPECT_EQ(row().x, 0);
    EXPECT_EQ(tapped, 0);

    // A weak pointer, so that the test can see the box go without keeping it alive.
    const std::weak_ptr<Box> last = stage.ui.find("Row 5").weak_from_this();
    // The same way in a tenth of the time: 0.21 + 0.35 * 2.4 is about 1.05, well over 0.4665, so
    // the release calls on_back at once.
    stage.drag(on_row, {100, 5}, 0.1);
    EXPECT_EQ(route->size(), 1);
    EXPECT_FALSE(last.expired());  // on its way out
    stage.wait(1);
    EXPECT_TRUE(last.expired() && std::isinf(stage.ui.due()) && stage.is_painted_right());
}

TEST(Pages, GoOnFasterWhenTheyAreThrown) {
    // Up to one width a second outwards nothing is added, and from 1.5 on the factor is the full
    // 4.25, so -2 gives -8.5. Halfway, -1.25 gets 1 + 3.25 * 0.5 = 2.625 and becomes -3.28125.
    const std::pair<double, double> speeds[] = {
        {0.9, 0.9}, {-0.9, -0.9}, {-1.25, -3.28125}, {-2, -8.5}};
    for (const auto& [speed, then] : speeds)
        EXPECT_EQ(thrown(speed), then);
}

TEST(Pages, MoveOnceTheyHaveBeenShown) {
    for (const double first_frame : {0.001, 0.2}) {  // none of the way is lost
        Cell<std::vector<int>> route = std::vector{1};
        Stage stage([&] {
            std::vector<View> pages;
            for (const int page : *route)
                pages.push_back(Leaf{page, [page] { return Entry{page, nullptr}; }});
            return Pages{.children = pages};
        });
        const auto x = [&](const char* row) { return stage.ui.find(row).origin().x; };
        route = std::vector{1, 2};
        stage.frame();
        // A new page spends its first frame out of the window, at the full width.
        EXPECT_EQ(x("Row 2"), 420);
        stage.frame(first_frame);
        // The first step is worked out for 1/60 s, however long the frame took. At 9 widths a
        // second that is 0.15 * 420 = 63, which the spring makes 65, and 420 - 65 = 355.
        EXPECT_EQ(x("Row 2"), 355) << first_frame;
        stage.frame(60);
        EXPECT_EQ(x("Row 2"), 0);

        // A plain reference, good only until the new page covers this one: then its box is
        // dropped. So the next check comes after a tenth of a second.
        const Box& replaced = stage.ui.find("Row 2");
        route = std::vector{1, 3};
        stage.wait(0.1);
        EXPECT_LT(replaced.origin().x, 0);  // it waits until it's covered
        stage.wait(1);
        EXPECT_EQ(x("Row 3"), 0);

        const Box& left = stage.ui.find("Row 3");
        route = std::vector{1};
        stage.frame();
        // A page that leaves has been shown already, so it sets off in the very first frame, by
        // the same 65.
        EXPECT_EQ(left.origin().x, 65);
        stage.wait(1);
        EXPECT_TRUE(std::isinf(stage.ui.due()));
    }
}

struct Staying {  // as bars do while their page moves
    View child;
    Size layout(Box& box, Size offered) const {
        const Size own = box.children[0]->layout(offered);
        // Takes back the page's own shift, so that the child stays still in the window: with the
        // page at 90 it is placed at -90.
        box.children[0]->at.x = -above<PageMotion>().x;
        return own;
    }
};

TEST(Pages, HideNothingThatStaysWhileTheyArePulled) {
    const View all = Frame{.width = fill, .height = fill, .color = theme().accent};
    Stage stage(Pages{
        .on_back = [] {},
        .children = {Leaf{1, [] { return Gap{10}; }}, Leaf{2, [all] { return Staying{all}; }}}});
    const uint64_t rest = stage.shown.digest();
    stage.drag({100, 420}, {100, 5}, 1, false);
    // Pulled to the left, the page opens a strip on the right, which Pages fills before it paints
    // the page. The child that stays covers that strip, so the picture has to equal the one at
    // rest.
    stage.ui.input({Input::drag, {-100, 420}});
    stage.frame();
    EXPECT_EQ(stage.shown.digest(), rest);
}

TEST(Pages, ArePaintedWhileTheyFade) {
    Cell<size_t> open = 1;
    Stage stage([&] {
        std::vector<View> pages;
        for (int page = 0; page < int(*open); ++page)
            pages.push_back(Leaf{page, [page] {
                                     return Frame{.width = fill,
                                                  .height = fill,
                                                  .color = page ? theme().accent : theme().card};
                                 }});
        return Pages{.fades = true, .children = pages};
    });
    // First the second page fades in, then out again, with three looks at the picture on the way.
    for (const size_t pages : {2, 1}) {
        open = pages;
        for (int i = 0; i < 3; ++i) {
            stage.wait(0.05);
            EXPECT_TRUE(stage.is_painted_right()) << pages;
        }
        stage.wait(1);
        EXPECT_TRUE(std::isinf(stage.ui.due()) && stage.is_painted_right()) << pages;
    }
}

TEST(Roaming, TakesStateAndMotionToAnotherPlace) {
    Cell<bool> below = true;
    const View one = Roaming{"one", Press{.name = "One", .on_tap = [] {}, .child = Text{"One"}}};
    // One of the two places holds the view at a time and the other a Gap. Both read the same Cell,
    // so it leaves one and comes to the other within a frame.
    Stage stage(Stack{.children = {
                          [&] { return Frame{.left = 90, .child = *below ? Gap{50} : one}; },
                          [&] { return Frame{.top = 200, .child = *below ? one : Gap{50}}; },
                      }});
    Box* box = &stage.ui.find("One");
    stage.ui.tap("One");
    stage.wait(0.05);
    for (bool next : {false, true}) {
        const double fading = box->value("down");
        below = next;
        stage.frame();
        // Asserted, not just expected: if the view had got another box, the pointer used below
        // might be left dangling.
        ASSERT_EQ(&stage.ui.find("One"), box);
        EXPECT_TRUE(box->value("down") == fading && fading > 0.1);
        EXPECT_EQ(box->origin(), (next ? Point{0, 200} : Point{90, 0}));
        EXPECT_TRUE(stage.is_painted_right());
    }
}

TEST(Shade, FadesFromOneSideToTheOther) {
    Cell<bool> dark = false;
    const View view =
        Shade{&dark, [] { return Frame{.color = theme().page, .child = Text{"Dark"}}; }};
    Stage stage(view);
    dark = true;
    stage.wait(0.1);
    EXPECT_TRUE(stage.is_painted_right());
    // Turns back while the change is still under way. In the end nothing of it may remain: the
    // picture equals that of a stage that was never dark.
    dark = false;
    stage.wait(2);
    EXPECT_TRUE(std::isinf(stage.ui.due()) && stage.shown == Stage(view).shown);
}

TEST(Offer, RepeatsOnlyWhoAsked) {
    Cell<Theme> colors;
    int built = 0, asked = 0;
    // Only the second child reads theme(), so a new accent builds that one again and leaves the
    // first alone. The painted part starts at 50, just below the Gap.
    const View below = Column{.children = {
                                  [&] { return ++built, Gap{50}; },
                                  [&] { return ++asked, Text{"Blue", type::body, theme().accent}; },
                              }};
    Stage stage([&] { return Offer{*colors, below}; });
    colors.edit([](Theme& theme) { theme.accent = {0x0000FF}; });
    const Rect painted = stage.frame();
    EXPECT_EQ(painted, (Rect{0, 50, std::ceil(text_width("Blue", type::body)), 22}));
    EXPECT_EQ(built, 1);
    EXPECT_EQ(asked, 2);
    EXPECT_TRUE(stage.is_painted_right());
}

TEST(Access, TellsWhatCanBeReached) {
    int tapped = 0;
    const auto tap = [&] { ++tapped; };
    const View row =
        Press{.on_tap = tap,
              .child = Row{.children = {Text{"Theme"}, Text{"Dark"},
                                        Press{.name = "More", .on_tap = tap, .child = Gap{20}}}}};
    Stage stage(Scroll{.children = {Text{"Look"}, row, Press{.name = "Off", .child = Gap{900}},
                                    Text{"out of sight"}}});
    // Without a name of its own, the row is called by the texts in it, while the button inside
    // stays a separate entry. Off has no on_tap, hence disabled, and its height of 900 pushes the
    // last text out of the list.
    EXPECT_EQ(stage.ui.access().text(),
              "window\n"
              "  text \"Look\"\n"
              "  button \"Theme, Dark\"\n"
              "    button \"More\"\n"
              "  button \"Off\" disabled\n");
    stage.tap(Role::button, "Theme, Dark");
    stage.ui.act(stage.find(Role::button, "Theme, Dark"));
    // One tap came by the pointer and one through act, and both have to reach the same handler.
    EXPECT_EQ(tapped, 2);
    EXPECT_THROW(stage.tap(Role::button, "out of sight"), std::runtime_error);
}

struct Hint {  // notes where the pointer is
    std::vector<std::optional<Point>>* seen;
    View child;
    // An empty position means that the pointer has left. The vector belongs to the test and has to
    // outlive the view.
    void hover(Box&, std::optional<Point> at) const { seen->push_back(at); }
    void paint(Box& box, Canvas& canvas) const {
        if (box.hovered()) canvas.fill(box.area(), theme().accent);
        box.paint_children(canvas);
    }
};

TEST(Hover, GoesToWhatIsBelowThePointer) {
    std::vector<std::optional<Point>> seen;
    Cell<double> above = 0;
    Stage stage(Column{.children = {
                           [&] { return Gap{*above}; },
                           Hint{&seen, Press{.on_tap = [] {}, .child = Gap{50}}},
                       }});
    stage.ui.hover(Point{20, 30});
    EXPECT_EQ(seen, (std::vector<std::optional<Point>>{Point{20, 30}}));
    EXPECT_EQ(stage.ui.cursor(), Cursor::hand);
    EXPECT_EQ(stage.frame(), (Rect{0, 0, 50, 50}));
    // No input comes with this. The Hint moves to 100 and the pointer at y = 30 is over the Gap
    // now, so the layout alone has to end the hover and change the cursor.
    above = 100;  // moves away below a pointer that is still
    stage.frame();
    EXPECT_EQ(seen.back(), std::nullopt);
    EXPECT_EQ(stage.ui.cursor(), Cursor::arrow);
    EXPECT_TRUE(stage.is_painted_right());
}

TEST(Text, TakesTheLinesThatItNeeds) {
    const Text text{"Words that need some lines", type::body, {}, any_lines};
    Stage stage(Column{
        .children = {Frame{.width = 100, .child = text}, Press{.name = "below", .child = Gap{9}}}});
    // The button follows the text directly, so its place tells the height of the text: three lines
    // in a width of 100.
    EXPECT_EQ(stage.ui.find("below").origin().y, 3 * type::body.line);
}

}  // namespace
}  // namespace torvale
