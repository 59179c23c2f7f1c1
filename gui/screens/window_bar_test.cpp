/*
 * Drives a WindowBar on a Stage by its buttons' names, with the test standing in for the window.
 * In the first test a button's wish comes back through the set function into the cell that the bar
 * reads, so each tap is judged by the state it leaves. The waits let the bar follow a changed
 * state before the next name is looked for.
 */
#include "screens/window_bar.h"

#include <gtest/gtest.h>

#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/text.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

TEST(WindowBar, DoesWhatItsButtonsSay) {
    Cell<WindowState> state;
    int moved = 0, closed = 0;
    Stage stage(Frame{.width = fill,
                      .height = fill,
                      .align = {0, 0},
                      .child = WindowBar{&state, [&](const WindowState& next) { state = next; },
                                         [&] { ++moved; }, [&] { ++closed; }}},
                {420, 100}, 2);
    stage.tap(Role::button, "Maximize");
    EXPECT_TRUE(state->maximized);
    stage.wait(0.1);
    stage.tap(Role::button, "Restore down");
    EXPECT_FALSE(state->maximized);
    stage.tap(Role::button, "Pin window");
    stage.wait(0.1);
    stage.tap(Role::button, "Unpin window");
    EXPECT_FALSE(state->on_top);
    // A window that isn't free has no pin button at all, rather than one that does nothing.
    state = {.is_free = false};
    stage.wait(0.1);
    EXPECT_EQ(stage.ui.access().find(Role::button, "Pin window"), nullptr);

    // Both are set at once, since leaving full screen must uncover the maximized window and not
    // undo that too.
    state = {.maximized = true, .full_screen = true};
    stage.wait(0.1);
    stage.tap(Role::button, "Exit full screen");
    EXPECT_TRUE(state->maximized && !state->full_screen);
    stage.tap(Role::button, "Minimize");
    EXPECT_TRUE(state->minimized);
    stage.tap(Role::button, "Close");
    EXPECT_EQ(closed, 1);

    stage.drag({50, 10}, {60, 30}, 0.2);
    EXPECT_EQ(moved, 1);
    EXPECT_TRUE(stage.is_painted_right());
}

TEST(WindowBar, IsLeftAloneByArrows) {
    const Cell<WindowState> state;
    int closed = 0, pressed = 0;
    const View button{Press{.name = "Page", .on_tap = [&] { ++pressed; }, .child = Gap{40}}};
    Stage stage(Column{.children = {WindowBar{&state, {}, {}, [&] { ++closed; }}, button}});
    stage.tap(Role::button, "Page");
    // The tap and this Enter make two, so the arrows left the focus on Page. Backtab does reach
    // Close.
    for (const char* key : {"Up", "Right", "Enter"})
        stage.ui.input({.kind = Input::key, .text = key});
    EXPECT_EQ(pressed, 2);
    for (const char* key : {"Backtab", "Enter"})
        stage.ui.input({.kind = Input::key, .text = key});
    EXPECT_EQ(closed, 1);
}

}  // namespace
}  // namespace torvale
