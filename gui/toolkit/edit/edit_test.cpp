/*
 * Drives the editor alone first, then fields on a stage by keys, pointer, clipboard and input
 * method. Most field tests go through Written, which ties a field to a text cell and runs a frame
 * after each key or typed text, so that the checks see the result laid out. Places and carets are
 * counted in bytes of UTF-8.
 */
#include <gtest/gtest.h>

#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/pages.h"
#include "toolkit/boxes/press.h"
#include "toolkit/edit/editor.h"
#include "toolkit/edit/field.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

TEST(Editor, UndoesWhatWasDoneInOneGo) {
    Editor editor;
    editor.set("start");
    for (const char* letter : {" ", "a", "b", "c"})
        editor.insert(letter);
    editor.erase(0, 6);
    EXPECT_EQ(editor.text(), "abc");
    std::vector<std::string> way;
    for (int i = 0; i < 4; ++i)
        editor.undo(), way.push_back(editor.text());
    // Letters typed in a row are undone together, but the space before them is a step of its own.
    // The fourth undo finds nothing more, since set() is not a step.
    EXPECT_EQ(way, (std::vector<std::string>{"start abc", "start ", "start", "start"}));
    editor.redo(), editor.redo();
    EXPECT_EQ(editor.text(), "start abc");
    editor.insert("!");
    editor.redo();  // that way is gone
    EXPECT_EQ(editor.text(), "start abc!");
}

TEST(Editor, TakesAsManyVisibleCharactersAsFit) {
    Editor editor;
    editor.set("👨‍👩‍👧");
    // The family is one visible character; the accented e, the flag and the x make four, so y and
    // z are dropped.
    editor.insert("é🇩🇪xyz", 4);
    EXPECT_EQ(editor.text(), "👨‍👩‍👧é🇩🇪x");
    editor.insert(std::string(1'000'000, 'x'), 4);  // which takes no time
    // The accent joins the x, so there are still four visible characters and it is let in.
    editor.insert("\xCC\x81", 4);                   // a mark on what is there
    EXPECT_EQ(editor.text(), "👨‍👩‍👧é🇩🇪x\xCC\x81");
}

// A field on a stage of its own, with the cell that it writes to.
struct Written {
    explicit Written(Field field, std::string start = {}) : text(std::move(start)) {
        field.text = &text;
        field.takes_focus = true;
        stage.emplace(Frame{.width = 200, .child = field}, Size{200, 200});
        stage->frame();
    }
    void key(std::string_view name, bool shift = false, bool control = false) {
        stage->ui.input({.kind = Input::key, .text = name, .shift = shift, .control = control});
        stage->frame();
    }
    void type(std::string_view typed) {
        stage->ui.input({.kind = Input::type, .text = typed});
        stage->frame();
    }
    // Goes through the clipboard, so it replaces what was copied before.
    std::string selected() {
        key("C", false, true);
        return stage->ui.paste();
    }

    // Declared before the stage, whose field points to it, and so destroyed after it.
    Cell<std::string> text;
    std::optional<Stage> stage;
};

TEST(Field, IsWrittenInByKeys) {
    Written it({}, "one two");
    it.key("Backspace", false, true);
    it.type("three");
    EXPECT_EQ(*it.text, "one three");
    it.key("Home");
    // Selects up to the end of the word, without the space behind it, which is why the cut leaves
    // a space in front.
    it.key("Right", true, true);
    EXPECT_EQ(it.selected(), "one");
    it.key("X", false, true);
    it.key("End");
    it.key("V", false, true);
    EXPECT_EQ(*it.text, " threeone");
    // Pasting and cutting are two steps to undo.
    it.key("Z", false, true);
    it.key("Z", false, true);
    EXPECT_EQ(*it.text, "one three");
    it.stage->ui.copy("two\nlines");
    it.key("A", false, true);
    it.key("V", false, true);
    // In a field of one line, the line break becomes a space.
    EXPECT_EQ(*it.text, "two lines");
    EXPECT_TRUE(it.stage->is_painted_right());
}

TEST(Field, TakesWhatIsPastedAsItIsMeant) {
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    // Digits are picked out of a sentence; a paste that offers none, or nothing at all, leaves the
    // text alone. Line breaks at the end of a secret are dropped.
    const struct {
        Field field;
        std::string pasted, text;
    } kCases[] = {
        {{.most = 6, .takes = is_digit}, "Your code: 123 456", "123456"},
        {{.most = 6, .takes = is_digit}, "none", "old"},
        {{}, "", "old"},
        {{.secret = true}, "correct-horse\r\n", "correct-horse"},
        {{.is_sensitive = true}, "correct-horse\n", "correct-horse"},
    };
    for (const auto& [field, pasted, text] : kCases) {
        Written it(field, "old");
        it.stage->ui.copy(pasted);
        // The old text is selected, so any paste that is taken replaces it whole.
        it.key("A", false, true);
        it.key("V", false, true);
        EXPECT_EQ(*it.text, text);
    }
}

TEST(Field, MovesItsCaretAsTheTextRuns) {
    Written it({}, "אב");
    it.key("Home");
    it.key("Left");
    // Left goes forward in Hebrew: one letter, two bytes.
    EXPECT_EQ(it.stage->ui.writing()->caret, 2);
    it.key("Right");
    EXPECT_EQ(it.stage->ui.writing()->caret, 0);
}

TEST(Field, ShowsItsBeginningUnlessItIsWrittenIn) {
    Cell<std::string> address = std::string("https://example.com/all/that/leads/to/a/list"), other;
    Stage stage(Column{.children = {Field{.text = &address, .name = "Address"},
                                    Field{.text = &other, .name = "Other"}}},
                {200, 200});
    Box& field = stage.find(Role::field, "Address");
    // The address is longer than the stage is wide, so its end lies within 200 only when the field
    // has scrolled to the caret.
    for (const bool is_written : {false, true, false}) {
        // Not before the first frame, when the time is still 0. The first Tab enters the address,
        // the second goes on to the other field.
        if (stage.ui.now > 0) stage.ui.input({.kind = Input::key, .text = "Tab"});
        stage.frame(1);
        EXPECT_EQ(stage.ui.has_focus(field), is_written);
        EXPECT_EQ(field.view->writing(field).place.x < 200, is_written);  // the caret at its end
    }
}

TEST(Field, LeavesLettersWhereTheyAreWhenItsCaretMoves) {
    Written it({}, "AVAV");  // which lean on each other
    const double end = it.stage->ui.writing()->place.x;
    it.key("Left");
    // The caret moves by the letter's own width, without splitting the text into parts shaped
    // apart. The tolerance is there because text_width rounds up to halves.
    EXPECT_NEAR(end - it.stage->ui.writing()->place.x, text_width("V", type::body), 0.51);
}

TEST(Field, ShowsWhatAnInputMethodComposes) {
    Written it({}, "你");
    const double before = it.stage->ui.writing()->place.x;
    it.stage->ui.input({.kind = Input::compose, .text = "hao", .caret = 3});
    it.stage->frame();
    // What is being composed is shown but not yet in the cell; only typing puts it there.
    EXPECT_EQ(*it.text, "你");
    EXPECT_NEAR(it.stage->ui.writing()->place.x - before, text_width("hao", type::body), 1);
    it.type("好");
    EXPECT_EQ(*it.text, "你好");
    EXPECT_TRUE(it.stage->is_painted_right());
    // Only the composed character is undone, not the text from the start.
    it.key("Z", false, true);
    EXPECT_EQ(*it.text, "你");
}

TEST(Field, SelectsByThePointer) {
    Written it({}, "one two");
    const Point in_two{text_width("one t", type::body), 10};
    // Two clicks take the word; the third, below, takes the whole line.
    for (int i = 0; i < 2; ++i) {
        it.stage->ui.input({Input::press, in_two});
        it.stage->ui.input({Input::release, in_two});
    }
    EXPECT_EQ(it.selected(), "two");
    it.stage->ui.input({Input::press, in_two});
    it.stage->ui.input({Input::release, in_two});
    EXPECT_EQ(it.selected(), "one two");
    // Long enough that the next press is not counted as a fourth click.
    it.stage->wait(1);
    // A move by so little is still a click: it puts the caret behind the t and selects nothing.
    it.stage->drag(in_two, {3, 3}, 0.1);  // a hand that shakes
    it.type("-");
    EXPECT_EQ(*it.text, "one t-wo");
    it.key("Backspace");
    it.stage->wait(1);
    // The second point is how far to move, not where to: from behind the o across the next two
    // letters.
    it.stage->drag({text_width("o", type::body), 10}, {text_width("ne", type::body), 0}, 0.1);
    EXPECT_EQ(it.selected(), "ne");
}

TEST(Field, SelectsALineByThreeClicks) {
    Written it({.has_lines = true}, "one\ntwo 2\nthree");
    for (int i = 0; i < 3; ++i) {
        // One and a half lines down is the middle of the second line. Its line break is not
        // selected.
        it.stage->ui.input({Input::press, {10, 1.5 * type::body.line}});
        it.stage->ui.input({Input::release, {10, 1.5 * type::body.line}});
    }
    EXPECT_EQ(it.selected(), "two 2");
}

TEST(Field, LetsFixedTextOnlyBeCopied) {
    Stage stage(Field{.fixed = "one two", .has_lines = true, .takes_focus = true});
    // Cutting and pasting leave both the text and the selection, so the copy at the end still gets
    // everything.
    for (std::string_view key : {"A", "X", "V", "C"})
        stage.ui.input({.kind = Input::key, .text = key, .control = true});
    // Typed text is not taken, and the input says so.
    EXPECT_FALSE(stage.ui.input({.kind = Input::type, .text = "x"}));
    EXPECT_EQ(stage.ui.paste(), "one two");
    EXPECT_EQ(stage.ui.writing()->text, "one two");
    stage.ui.input({.kind = Input::key, .text = "Delete"});
    EXPECT_EQ(stage.ui.writing()->text, "one two");
}

TEST(Field, KeepsSecrets) {
    Written it({.secret = true}, "paß");
    it.key("A", false, true);
    // Everything is selected, yet copying gives nothing.
    EXPECT_EQ(it.selected(), "");
    const Writing told = *it.stage->ui.writing();
    // One dot for each visible character: three, though the text has four bytes. The caret is told
    // in the bytes of the dots, 9, as a place in the real text would not fit them.
    EXPECT_EQ(told.text, "•••");
    EXPECT_EQ(told.caret, told.text.size());
    it.key("Backspace");
    EXPECT_EQ(*it.text, "");
}

TEST(Field, IsToldToWhoDoesNotSeeIt) {
    Written it({.hint = "Password", .secret = true, .error = "too short"}, "abc");
    // The hint serves as the name, the error follows in brackets, and the secret is told only as
    // dots.
    EXPECT_EQ(it.stage->ui.access().text(), "window\n  field \"Password\" = \"•••\" (too short)\n");
}

TEST(Field, GivesTheFocusBackWithItsPage) {
    Cell<std::string> text;
    Cell<bool> is_open;
    const View opener = Press{.name = "Open", .on_tap = [&] { is_open = true; }, .child = Gap{40}};
    const View field = Field{.text = &text, .takes_focus = true};
    const std::vector<View> one{opener}, both{opener, field};
    Stage stage([&] { return Pages{.children = *is_open ? both : one}; });
    stage.tap(Role::button, "Open");
    stage.wait(1);
    // The new page's field takes the focus by itself; when the page goes, the button that had
    // opened it gets it back.
    EXPECT_TRUE(stage.ui.writing());
    is_open = false;
    stage.wait(1);
    EXPECT_TRUE(stage.ui.has_focus(stage.find(Role::button, "Open")));
}

TEST(Field, KeepsItsPageUntilItIsLeft) {
    Cell<std::string> text;
    int left = 0;
    Stage stage(Pages{.on_back = [&] { ++left; },
                      .children = {Gap{10}, Field{.text = &text, .takes_focus = true}}});
    const auto press = [&] { stage.ui.input({.kind = Input::key, .text = "Escape"}); };
    // An empty field lets Escape through to the page. Once something was typed, the first Escape
    // only leaves the field and the second one the page.
    press();
    EXPECT_EQ(left, 1);
    stage.ui.input({.kind = Input::type, .text = "a long text"});
    press();
    EXPECT_EQ(left, 1);
    press();
    EXPECT_EQ(left, 2);
}

TEST(Field, ComesToRest) {
    Written it({.has_lines = true}, "one");
    for (int i = 0; i < 4; ++i)
        it.key("Enter");
    // Four line breaks put the caret on the fifth line, whose top is four lines down.
    EXPECT_EQ(it.stage->ui.writing()->place.y, 4 * type::body.line);
    it.stage->wait(1);
    EXPECT_TRUE(it.stage->is_painted_right());
    it.stage->wait(11);
    // Infinity means that no further frame is due: after twelve seconds without input, nothing in
    // the field moves any more.
    EXPECT_TRUE(std::isinf(it.stage->ui.due()));
}

}  // namespace
}  // namespace torvale
