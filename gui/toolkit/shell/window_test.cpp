/*
 * Drives windows on Qt's offscreen platform and checks what their Ui paints, hears and tells.
 * Every test calls `start_screens` first, because the platform has to be set up before any window
 * exists. Some tests then work straight on a Window, the others run a coroutine as the program of
 * a Runtime with `host_windows` as its loop. Such a coroutine makes a Ui and a Window, waits a
 * little so that pending events are handled, and compares what came of them.
 */
#include "toolkit/shell/window.h"

#include <gtest/gtest.h>

#include <QtGui/qtestsupport_gui.h>

#include <QAccessible>
#include <QCursor>
#include <QGuiApplication>
#include <QIcon>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QWindow>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <thread>

#include "async/loop.h"
#include "async/runtime.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/edit/field.h"

namespace torvale {
namespace {

using std::chrono::milliseconds;

// Two screens side by side, the right one twice as fine.
void start_screens() {
    // Runs once in a process, whichever test comes first, so tests can run alone or in any order.
    static const bool started = [] {
        const std::string file = testing::TempDir() + "/screens.json";
        // The unnamed stream is closed at the end of this statement, so the file is complete
        // before Qt reads it.
        std::ofstream(file) << R"({"screens": [
            {"name": "left", "x": 0, "y": 0, "width": 800, "height": 800},
            {"name": "right", "x": 800, "y": 0, "width": 1600, "height": 1600, "logicalDpi": 192}]})";
        // Has to come before `start_windows`, as Qt chooses its platform when the application
        // starts. The 1 replaces a value that is already set.
        setenv("QT_QPA_PLATFORM", ("offscreen:configfile=" + file).c_str(), 1);
        // Static because Qt keeps referring to the count and the arguments after this function has
        // returned.
        static int count = 1;
        static char name[] = "test", *arguments[] = {name, nullptr};
        start_windows(count, arguments);
        return true;
    }();
    (void)started;
}

// Waits in turn for a first frame, a timer of the Ui, timers of the loop and work on another
// thread. If the shared loop missed one of these, the task would hang here. The gates are declared
// before the window, so they outlive the functions that open them.
Task<std::thread::id> wait_for_all_kinds_of_events() {
    Gate shown, called;
    Ui ui(Text{"Hello"});
    Window window(ui, "Test", {200, 100});
    window.on_first_frame = [&] { shown.open(); };
    co_await shown;
    ui.after(0.01, [&] { called.open(); });  // wakes the task from the window's own code
    co_await called;
    for (int i = 0; i < 10; ++i)
        co_await sleep(milliseconds(1));
    // The blocking work ends on a thread of its own and has to wake the loop from there. Its id is
    // returned to show that it didn't run on the window's thread.
    co_return co_await run_blocking([] { return std::this_thread::get_id(); });
}

TEST(Window, SharesItsThreadWithTheLoop) {
    start_screens();
    Runtime runtime;
    EXPECT_NE(runtime.run(wait_for_all_kinds_of_events(), host_windows),
              std::this_thread::get_id());
}

TEST(Window, HasItsIconInEverySize) {
    start_screens();
    set_program_icon("test", [](Canvas& canvas, double size) {
        // Paints the left half only, so that both the drawing and the transparent rest can be
        // checked.
        canvas.fill({0, 0, size / 2, size}, Color{0xFF0000});
    });
    for (const int size : {16, 48, 256}) {
        const QImage seen = QGuiApplication::windowIcon().pixmap({size, size}, 1).toImage();
        EXPECT_EQ(seen.width(), size);
        // The two pixels lie on both sides of the middle: for 16 they are column 7, which must be
        // fully red, and column 8, which must be empty. An edge blurred by scaling would fail
        // here.
        EXPECT_EQ(seen.pixelColor(size / 2 - 1, size - 1), QColor(255, 0, 0)) << size;
        EXPECT_EQ(seen.pixelColor(size / 2, 0).alpha(), 0) << size;
    }
}

struct Looker {  // at what it has just painted
    // `paint` is const, so it reports through a pointer. What that points to must outlive the Ui.
    uint32_t* seen;
    Size layout(Box&, Size offered) const { return offered; }
    void paint(Box& box, Canvas& canvas) const {
        canvas.fill(box.area(), {0xFF8000});
        *seen = *canvas.behind({5, 5, 10, 10}, 1, 0).pixels().first;
    }
};

// The pixel is read during a paint, so the result is there once the first frame has been shown.
Task<uint32_t> look_behind() {
    uint32_t seen = 0;
    Gate shown;
    Ui ui(Looker{&seen});
    Window window(ui, "Test", {200, 100});
    window.on_first_frame = [&] { shown.open(); };
    co_await shown;
    co_return seen;
}

TEST(Window, LetsWhatIsPaintedBeSeen) {
    start_screens();
    Runtime runtime;
    // The colour 0xFF8000 comes back with full opacity in its highest byte.
    EXPECT_EQ(runtime.run(look_behind(), host_windows), 0xFFFF8000);
}

// Sets places as if they were kept from an earlier run and checks where the window ends up. A
// place times its scale gives pixels: {1000, 100} at scale 1 is pixel 1000, which lies on the
// right screen, and at that screen's scale of 2 it is found as {500, 50}. The right screen ends at
// pixel 2400, or 1200 at scale 2, so a window 300 wide is moved back to 900.
Task<void> come_back() {
    Ui ui(Text{"Hello"});
    Window window(ui, "Test", {200, 100}, {.has_frame = false});
    co_await sleep(milliseconds(20));
    EXPECT_EQ(ui.scale, 1);
    const struct {
        const char* left;
        Rect place;
        double scale;
        Rect found;
        double found_scale;
    } kCases[] = {
        {"on the finer screen", {500, 50, 300, 200}, 2, {500, 50, 300, 200}, 2},
        {"there, before it was finer", {1000, 100, 300, 200}, 1, {500, 50, 300, 200}, 2},
        {"on the other one, when it was finer", {100, 150, 300, 200}, 2, {200, 300, 300, 200}, 1},
        {"across the lower edge", {100, 750, 300, 200}, 1, {100, 600, 300, 200}, 1},
        {"with its buttons beyond the last screen",
         {1100, 50, 300, 200},
         2,
         {900, 50, 300, 200},
         2},
        {"across both screens", {600, 50, 300, 200}, 1, {600, 50, 300, 200}, 1},
        {"on a screen that is gone", {5000, 5000, 300, 200}, 1, {650, 300, 300, 200}, 2},
        {"on a larger screen", {0, 0, 1200, 900}, 1, {0, 0, 800, 800}, 1},
    };
    // Puts the pointer on the right screen, where the case of the lost screen expects its window,
    // in the middle. That screen spans 400 to 1200 at scale 2, so a width of 300 begins at 400 +
    // (800 - 300) / 2 = 650.
    QCursor::setPos(1000, 100);
    for (const auto& now : kCases) {
        // Starts from the present state so that nothing but place and scale changes.
        WindowState state = *window.state();
        state.place = now.place, state.scale = now.scale;
        window.set(state);
        // The state is compared after the window system's events for the move have been handled.
        // The Ui must have taken on the new scale by then, too.
        co_await sleep(milliseconds(20));
        EXPECT_EQ(window.state()->place, now.found) << now.left;
        EXPECT_EQ(window.state()->scale, now.found_scale) << now.left;
        EXPECT_EQ(ui.scale, now.found_scale) << now.left;
    }
}

TEST(Window, ComesBackWholeWhereItWasLeft) {
    start_screens();
    Runtime runtime;
    runtime.run(come_back(), host_windows);
}

TEST(Window, StaysAsLargeAsItIsWhenItComesForward) {
    start_screens();
    Ui ui(Text{"Hello"});
    Window window(ui, "Test", {200, 100});
    // Goes through both sizes, each with a window that is shown and one that is hidden: `raise`
    // must show the hidden one again without giving it back its ordinary size.
    for (bool WindowState::* size : {&WindowState::maximized, &WindowState::full_screen})
        for (const bool shown : {true, false}) {
            WindowState state;
            // The place is carried over because a new WindowState has an empty one. The other size
            // stays false, so one is tested at a time.
            state.place = window.state()->place, state.shown = shown, state.*size = true;
            window.set(state);
            window.raise();
            EXPECT_TRUE(*window.state().*size && window.state()->shown);
        }
}

TEST(Window, LeavesRoomAroundItOnASmallScreen) {
    start_screens();
    Ui ui(Text{"Hello"});
    const Window window(ui, "Test", {420, 900}, {.is_shown = false});
    // A height of 900 is asked for, but the screens are 800 high at their own scale. Expected is
    // 720, which leaves 80 free, and this is settled although the window isn't shown.
    EXPECT_EQ(window.state()->place.height, 720);
}

Task<void> write_by_keys_and_by_an_input_method() {
    Cell<std::string> text;
    Ui ui(Field{.text = &text, .takes_focus = true});
    Window window(ui, "Test", {200, 100});
    co_await sleep(milliseconds(20));
    QWindow* target = QGuiApplication::topLevelWindows().front();
    // `sendEvent` returns after the event has been handled, so the text can be compared right
    // afterwards.
    const auto press = [&](int key, Qt::KeyboardModifiers held, const QString& typed) {
        QKeyEvent event(QEvent::KeyPress, key, held, typed);
        QCoreApplication::sendEvent(target, &event);
    };
    press(Qt::Key_A, Qt::NoModifier, "a");
    press(Qt::Key_Space, Qt::NoModifier, " ");
    press(Qt::Key_B, Qt::ControlModifier, "\x02");  // a command, no text
    // Text that is still being composed must not reach the cell. It gets there when the input
    // method commits it.
    QInputMethodEvent composing("ni hao", {{QInputMethodEvent::Cursor, 2, 1, {}}});
    QCoreApplication::sendEvent(target, &composing);
    EXPECT_EQ(*text, "a ");
    QInputMethodEvent done;
    done.setCommitString("你好");
    QCoreApplication::sendEvent(target, &done);
    EXPECT_EQ(*text, "a 你好");
    // Selects the last character by moving the cursor back over it.
    press(Qt::Key_Left, Qt::ShiftModifier, "");
    QInputMethodQueryEvent question(Qt::ImCursorPosition | Qt::ImCurrentSelection);
    QCoreApplication::sendEvent(target, &question);
    // Qt counts in UTF-16 units, while the text is kept as UTF-8. Before the last character stand
    // "a", a space and one Chinese character: 3 units, though 5 bytes.
    EXPECT_EQ(question.value(Qt::ImCursorPosition).toInt(), 3);
    EXPECT_EQ(question.value(Qt::ImCurrentSelection).toString(), "好");
    EXPECT_TRUE(QGuiApplication::inputMethod()->cursorRectangle().isValid());  // for its candidates
}

Task<void> meet_a_screen_reader_late() {
    Cell<std::string> text(std::string("Please wait"));
    // Built by a function, so that the build reads the cell and is repeated when the text changes.
    Ui ui([&] { return Text{*text}; });
    Window window(ui, "Test", {200, 100});
    co_await sleep(milliseconds(20));
    // The interface is asked for before the text changes and while no reader is active. What it
    // tells later must not be a copy from this moment.
    auto* root = QAccessible::queryAccessibleInterface(QGuiApplication::topLevelWindows().front());
    text = "Hello";
    co_await sleep(milliseconds(50));
    // The reader comes after the change, so it has to find the new text without having been told
    // of it.
    QAccessible::setActive(true);
    const auto* read = root->child(0);
    EXPECT_TRUE(read && read->text(QAccessible::Name) == "Hello");
    // This setting belongs to the whole process and would otherwise stay on for later tests.
    QAccessible::setActive(false);
}

TEST(Window, HearsThatTheSessionEnds) {
    start_screens();
    Ui ui(Text{"Hello"});
    Window window(ui, "Test", {200, 100});
    bool is_asked_to_close = false, ends = false;
    // Both are replaced, because `on_quit` calls `on_close` by default and the two couldn't be
    // told apart.
    window.on_close = [&] { is_asked_to_close = true; };
    window.on_quit = [&] { ends = true; };
    QEvent quit(QEvent::Quit);
    QCoreApplication::sendEvent(qApp, &quit);
    EXPECT_TRUE(ends && !is_asked_to_close);
}

TEST(Window, IsReadAsItIsNowByAReaderThatComesLate) {
    start_screens();
    Runtime runtime;
    runtime.run(meet_a_screen_reader_late(), host_windows);
}

TEST(Window, TakesTextFromKeysAndInputMethods) {
    start_screens();
    Runtime runtime;
    runtime.run(write_by_keys_and_by_an_input_method(), host_windows);
}

Task<void> correct_by_an_input_method() {
    Cell<std::string> text(std::string("你 teh"));
    Ui ui(Field{.text = &text, .takes_focus = true});
    Window window(ui, "Test", {200, 100});
    co_await sleep(milliseconds(20));
    for (const auto& [correction, result] : {std::pair("the", "你 the"), std::pair("", "你 ")}) {
        QInputMethodEvent event;
        // Replaces the 3 units before the cursor, which stands at the end of the text. The first
        // round turns "teh" into "the", the second starts from that and deletes it. The character
        // in front takes more than one byte, so a count in bytes and one in units would differ.
        event.setCommitString(correction, -3, 3);
        QCoreApplication::sendEvent(QGuiApplication::topLevelWindows().front(), &event);
        EXPECT_EQ(*text, result);
    }
}

TEST(Window, LetsInputMethodsCorrectWhatIsWritten) {
    start_screens();
    Runtime runtime;
    runtime.run(correct_by_an_input_method(), host_windows);
}

struct Pad {  // notes what is done on it
    std::string* seen;
    Size layout(Box&, Size offered) const { return offered; }
    void hover(Box&, std::optional<Point>) const { *seen += "hover "; }
    Claim press(Box&, const Input& input) const {
        // Indexed by the kind, so the order must be that of the first kinds of Input.
        constexpr const char* kKinds[] = {"press ", "drag ", "release ", "cancel "};
        *seen += kKinds[input.kind];
        // Keeps the pad in the gesture without winning it. With `no` it would be dropped after the
        // press and hear neither drag nor release.
        return Claim::maybe;
    }
    Claim press_key(Box&, const Input& input) const {
        *seen += input.text;
        return Claim::maybe;
    }
};

// Plays steps of touches and compares what the pad notes. No case expects "hover ", so a finger
// that was also taken for a mouse would show.
Task<void> touch_the_screen() {
    std::string seen;
    Ui ui(Pad{&seen});
    Window window(ui, "Test", {200, 100});
    co_await sleep(milliseconds(20));
    QWindow* target = QGuiApplication::topLevelWindows().front();
    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    using enum QEventPoint::State;
    struct Finger {
        int id;
        QEventPoint::State state;
        double x;
    };
    // The cases build on each other. In the second, finger 2 joins while finger 1 is followed and
    // is ignored to its end, even after finger 1 has left; then finger 3 begins a new gesture.
    // That one is still open when the third case cancels it, and the fourth shows that touches
    // work again afterwards. The first case releases at -50, outside the window, and must still be
    // heard.
    const struct {
        std::string expected;
        std::vector<std::vector<Finger>> steps;  // none: the desktop takes it
    } cases[] = {
        {"press drag release ", {{{1, Pressed, 50}}, {{1, Updated, 90}}, {{1, Released, -50}}}},
        {"press release press ",
         {{{1, Pressed, 50}},
          {{1, Stationary, 50}, {2, Pressed, 90}},
          {{1, Released, 50}, {2, Updated, 99}},
          {{2, Released, 90}},
          {{3, Pressed, 50}}}},
        {"cancel ", {{}}},
        {"press release ", {{{4, Pressed, 50}}, {{4, Released, 50}}}},
    };
    for (const auto& [expected, steps] : cases) {
        // Forgets the notes but not the gesture, which may go on into the next case.
        seen.clear();
        for (const auto& fingers : steps) {
            QList<QEventPoint> points;
            for (const auto& [id, state, x] : fingers)
                points.append({id, state, {x, 50}, target->mapToGlobal(QPointF(x, 50))});
            // A step without fingers sends this instead of points.
            QTouchEvent taken(QEvent::TouchCancel, screen.get());
            if (points.empty())
                QCoreApplication::sendEvent(target, &taken);
            else
                qt_handleTouchEventv2(target, screen.get(), points);
        }
        // Leaves time for mouse events that might be made from the touches. It is far shorter than
        // a long press, which would add a drag.
        co_await sleep(milliseconds(50));
        EXPECT_EQ(seen, expected);
    }
}

// Alt with the left arrow, the back key and the back button of a mouse must each reach the Ui as
// Escape and as nothing else. The button in particular must not be noted as a press.
Task<void> go_back() {
    std::string seen;
    Ui ui(Pad{&seen});
    Window window(ui, "Test", {200, 100});
    co_await sleep(milliseconds(20));
    QKeyEvent arrow(QEvent::KeyPress, Qt::Key_Left, Qt::AltModifier);
    QKeyEvent key(QEvent::KeyPress, Qt::Key_Back, Qt::NoModifier);
    QMouseEvent button(QEvent::MouseButtonPress, {50, 50}, {50, 50}, Qt::BackButton, Qt::BackButton,
                       Qt::NoModifier);
    for (QEvent* event : std::initializer_list<QEvent*>{&arrow, &key, &button}) {
        seen.clear();
        QCoreApplication::sendEvent(QGuiApplication::topLevelWindows().front(), event);
        EXPECT_EQ(seen, "Escape");
    }
}

Task<void> hold_keys() {
    std::string seen;
    Ui ui(Pad{&seen});
    Window window(ui, "Test", {200, 100});
    co_await sleep(milliseconds(20));
    const auto send = [](QEvent::Type type, int key, uint64_t time, bool repeats = false) {
        QKeyEvent event(type, key, Qt::NoModifier, "", repeats);
        // Set by hand, since repeats are recognised by their times as well as by their flag.
        event.setTimestamp(time);
        QCoreApplication::sendEvent(QGuiApplication::topLevelWindows().front(), &event);
    };
    // Enter counts at 1000 and at 1700. The press at 1500 is marked as a repeat, and the one at
    // 1530 has no mark but comes at the very time of the release before it. Down may repeat, so
    // its four presses all count.
    for (const int key : {Qt::Key_Return, Qt::Key_Down}) {
        send(QEvent::KeyPress, key, 1000);
        send(QEvent::KeyPress, key, 1500, true);
        send(QEvent::KeyRelease, key, 1530);
        send(QEvent::KeyPress, key, 1530);  // as X11 may tell it
        send(QEvent::KeyRelease, key, 1600);
        send(QEvent::KeyPress, key, 1700);
    }
    EXPECT_EQ(seen, "EnterEnterDownDownDownDown");
    seen.clear();
    // Here every event has the time 0, so equal times must not make these three presses one.
    for (int i = 0; i < 3; ++i)  // as a remote control may tell it
        send(QEvent::KeyPress, Qt::Key_Space, 0), send(QEvent::KeyRelease, Qt::Key_Space, 0);
    EXPECT_EQ(seen, "SpaceSpaceSpace");
}

TEST(Window, PressesNothingTwiceWhileAKeyIsHeld) {
    start_screens();
    Runtime runtime;
    runtime.run(hold_keys(), host_windows);
}

TEST(Window, KnowsAllWaysBack) {
    start_screens();
    Runtime runtime;
    runtime.run(go_back(), host_windows);
}

TEST(Window, FollowsOneFingerAndNoMouseInItsPlace) {
    start_screens();
    Runtime runtime;
    runtime.run(touch_the_screen(), host_windows);
}

}  // namespace
}  // namespace torvale
