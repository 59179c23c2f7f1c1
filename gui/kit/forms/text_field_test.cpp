/*
 * Checks text fields on a stage: scrolling within and around them, the pointer in their frame, the
 * eye of a secret, and what comes into sight with the focus. Input goes in as wheel, pointer and
 * key events, and the results are read from the cells, the places of boxes and the place of the
 * caret. Time has to pass after an input that scrolls, since places are compared at rest.
 */
#include "kit/forms/text_field.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/boxes/text.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

TEST(TextField, ScrollsAListAndKeepsTheCaretInSight) {
    std::string lines;
    for (int i = 0; i < 40; ++i)
        lines += fmt::format("{}.example.com\n", i);
    Cell<std::string> text = lines;
    Stage stage(Scroll{
        .children = {Gap{640}, TextField{.text = &text, .name = "List", .lines = 8}, Gap{300}}});
    const Box& field = stage.find(Role::field, "List");
    const auto do_it = [&](Input input) {
        stage.ui.input(input);
        stage.wait(0.05);
        EXPECT_TRUE(stage.is_painted_right()) << int(input.kind) << input.text;
        stage.wait(1);
    };
    const auto place = [&] { return stage.ui.writing()->place; };
    const double start = field.origin().y;
    // The gap of 640 and the field's own padding of 16.
    EXPECT_EQ(start, 656);  // shows its beginning
    const Point inside = field.origin() + Point{50, 20};
    do_it({.kind = Input::wheel, .at = inside, .by = 100});
    EXPECT_EQ(field.origin().y, start - 100);
    do_it({.kind = Input::wheel, .at = inside, .by = -100});
    // The turn before has already undone the 100, so this one must move neither the list nor the
    // page.
    do_it({.kind = Input::wheel, .at = inside, .by = -100});  // the page has nothing above either
    EXPECT_EQ(field.origin().y, start);

    do_it({.kind = Input::press, .at = inside});
    do_it({.kind = Input::release, .at = inside});
    EXPECT_EQ(field.origin().y, start);  // what was pressed stays where it is
    // End comes with control and leads to the end of the whole text, where Enter then adds a line.
    // After each key the caret has to be in the window, with the padding of 16 still free below
    // it.
    for (const char* key : {"PageDown", "PageDown", "End", "Enter"}) {
        do_it({.kind = Input::key, .text = key, .control = std::string_view(key) == "End"});
        EXPECT_GT(place().y, 0) << key;
        EXPECT_LT(place().bottom(), 720 - 16) << key;
    }
    do_it({.kind = Input::type, .text = "last"});
    // `lines` already ends with a line break, so the one from Enter leaves an empty line before
    // "last".
    EXPECT_EQ(*text, lines + "\nlast");
    do_it({.kind = Input::wheel, .at = place().center(), .by = 400});  // at its end, the page moves
    EXPECT_LT(place().y, 500);
}

TEST(TextField, HearsThePointerInAllOfItsFrame) {
    Cell<std::string> name = std::string("ada"), secret = std::string("horse");
    Stage stage(Column{.children = {TextField{.text = &name, .name = "Name"}, Gap{20},
                                    TextField{.text = &secret, .name = "Secret", .secret = true}}});
    const Box& field = stage.find(Role::field, "Name");
    // Starts 8 left of and above the text, still within the 16 of padding. The drag selects all of
    // "ada", so that typing replaces it.
    stage.drag(field.origin() + Point{-8, -8}, {300, 0}, 0.2);
    stage.ui.input({.kind = Input::type, .text = "bob"});
    EXPECT_EQ(*name, "bob");

    stage.tap(Role::field, "Secret");
    stage.wait(1);
    stage.tap(Role::button, "Show password");
    stage.ui.input({.kind = Input::type, .text = "!"});
    // "horse" has 5 characters and the "!" makes 6: tapping the eye neither took the focus from
    // the field nor selected its text.
    EXPECT_EQ(secret->size(), 6);
    (void)stage.find(Role::button, "Hide password");
}

TEST(TextField, ComesIntoSightWithWhatStandsAboveIt) {
    constexpr double kBar = 72;
    Cell<std::string> name, list = std::string("a\nb\nc\nd\ne\nf\ng"), last;
    const View fields =
        Column{.children = {Text{"Name above"}, Gap{8}, TextField{.text = &name, .name = "Name"},
                            Gap{20}, Text{"List above"}, Gap{8},
                            TextField{.text = &list, .name = "List", .lines = 8}, Gap{900},
                            TextField{.text = &last, .name = "Last"}}};
    Stage stage(Scroll{.top = kBar + 10, .bar = kBar, .children = {fields}});
    stage.tap(Role::field, "List");
    const auto press = [&](std::string_view key, bool control = false) {
        stage.ui.input({.kind = Input::key, .text = key, .control = control});
        stage.wait(1);
    };
    // The text has 7 lines and the list shows 8, so the caret at the end is well below the label.
    // Bringing only the caret into sight wouldn't be enough for the checks below.
    press("End", true);  // where the caret is when the focus comes back
    press("Tab");
    // The first Backtab comes back from "Last" to the list, the second goes on to the name. Each
    // label must end up below the bar, not under it.
    for (const char* above : {"List above", "Name above"}) {
        press("Backtab");
        EXPECT_GE(stage.find(Role::text, above).origin().y, kBar) << above;
    }
}

}  // namespace
}  // namespace torvale
