/*
 * Shows, selects and edits a text in a box, with an Editor in the box's State as the working copy.
 * Keys, pointer, input method and menu commands lead to change(), which runs an action on the
 * editor, asks for layout and painting, and writes the text to the field's cell. Layout takes the
 * cell's text if it differs, lays it and scrolls to the caret; painting and finding places need
 * what was laid. A secret field shows other places than the editor has, so to_shown() and
 * from_shown() stand between them.
 */
#include "toolkit/edit/field.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "toolkit/canvas/breaks.h"
#include "toolkit/edit/editor.h"
#include "toolkit/view/ui.h"

namespace torvale {
namespace {

constexpr double kCaret = 2, kBlink = 0.5;
const Spring kHintFades = Spring::lasting(0.02, 0);
constexpr double kRest = 10;  // then the caret stands still: nobody writes
constexpr std::string_view kDot = "•";

struct State {
    Editor editor;
    // Counts up with each change, so that a view which calls commands() also follows the
    // selection, of which the text's cell says nothing.
    Cell<unsigned> version;   // of the text and what is selected
    std::vector<Span> spans;  // as they are laid
    TextRoom room;
    std::optional<Paragraph> laid;
    double scrolled = 0;   // sideways
    double touched = 0;    // when something was last done
    bool follows = false;  // what was done last, so that the caret stays in sight
    size_t held = 0;       // where a selection by the pointer begins, and ends
    size_t held_end = 0;
    bool is_new = true;

    bool is_composing() const { return !editor.composed().empty(); }
    void tell() {
        version.edit([](unsigned& now) { ++now; });
    }
};

// Between the text and what is shown of it, where each character may be a dot.
size_t to_shown(const Field& field, const std::string& text, size_t place) {
    // Places count bytes, and a dot has three: in "añb", the place 3 behind the "ñ" has two
    // characters before it and is shown at 6.
    if (!field.secret) return place;
    return count_characters(std::string_view(text).substr(0, place)) * kDot.size();
}

size_t from_shown(const Field& field, const std::string& text, size_t place) {
    if (!field.secret) return place;
    // The other way, 6 is two dots and gives 3 again; a place within a dot counts as its start.
    return end_of_characters(text, place / kDot.size());
}

std::string shown(const Field& field, const std::string& text) {
    if (!field.secret) return text;
    std::string dots;
    for (size_t left = count_characters(text); left > 0; --left)
        dots += kDot;
    return dots;
}

std::vector<Span> make_spans(const Field& field, const State& s) {
    const std::string& text = s.editor.text();
    const TextStyle style = scaled(field.style);
    if (field.secret || !s.is_composing()) return {{shown(field, text), style, field.color}};
    // What is composed is laid between the halves of the text, as a span of its own, though the
    // editor's text doesn't contain it. Secret fields don't get here, as write() refuses composing
    // for them.
    const size_t at = s.editor.caret();
    return {{text.substr(0, at), style, field.color},
            {s.editor.composed(), style, field.color, true},
            {text.substr(at), style, field.color}};
}

// Needs a layout before it. The composed text begins at the editor's caret, so the input method's
// caret within it is just added.
Rect caret_in(const Field& field, const State& s) {
    const size_t place = to_shown(field, s.editor.text(), s.editor.caret());
    return s.laid->caret(place + (s.is_composing() ? s.editor.composing_caret() : 0));
}

std::string on_one_line(const Field& field, std::string text) {
    std::erase(text, '\r');
    // Nobody would see a blank at the end of a password.
    if (field.secret || field.is_sensitive) std::erase(text, '\n');
    std::ranges::replace(text, '\n', ' ');
    return text;
}

// What the field takes of it.
std::string taken(const Field& field, std::string text) {
    if (field.takes) std::erase_if(text, [&](char c) { return !field.takes(c); });
    return text;
}

// The cell gets the text last, when the editor has it already. Layout then finds both alike and
// doesn't call set(), which would drop all there is to undo.
void change(const Field& field, Box& box, const std::function<void(Editor&)>& act) {
    auto& s = box.state<State>();
    act(s.editor);
    s.tell();
    s.touched = box.ui.now, s.follows = true;
    box.relayout(), box.repaint();
    if (field.text) *field.text = s.editor.text();
}

void copy_selected(Box& box) {
    const std::string_view selected = box.state<State>().editor.selected();
    if (!selected.empty()) box.ui.copy(std::string(selected));  // it may have changed meanwhile
}

FieldCommands commands(const Field& field, Box& box) {
    const auto& s = box.state<State>();
    const Editor& editor = s.editor;
    (void)*s.version;
    // A command may run long after it was made, from a menu. So it holds a copy of the field but
    // only a weak pointer to the box, and does nothing once that is gone.
    const auto later = [&](auto act) {
        return [field, act, self = box.weak_from_this()] {
            if (const auto box = self.lock()) act(field, *box);
        };
    };
    FieldCommands can;
    if (!editor.selected().empty() && !field.secret) {
        can.copy = later([](const Field&, Box& box) { copy_selected(box); });
        if (field.text)
            can.cut = later([](const Field& field, Box& box) {
                copy_selected(box);
                change(field, box, [](Editor& editor) { editor.insert(""); });
            });
    }
    if (field.text)
        can.paste = later([](const Field& field, Box& box) {
            std::string text = box.ui.paste();
            if (!field.has_lines) text = on_one_line(field, std::move(text));
            text = taken(field, std::move(text));
            if (text.empty()) return;  // what is selected stays
            change(field, box, [&](Editor& editor) { editor.insert(text, field.most); });
        });
    if (editor.end() - editor.start() < editor.text().size())
        can.select_all = later([](const Field& field, Box& box) {
            change(field, box, [](Editor& editor) { editor.select(0, editor.text().size()); });
        });
    return can;
}

bool run(const std::function<void()>& command) {
    // Without a command the key counts as used all the same: Control and C with nothing selected
    // isn't passed on.
    if (command) command();
    return true;
}

// Where an arrow leads on the screen, in whichever direction the text runs.
size_t step_aside(const Field& field, const State& s, bool left, bool words) {
    const std::string& text = s.editor.text();
    const size_t at = s.editor.caret();
    const size_t back = words ? previous_word(text, at) : previous_character(text, at);
    const size_t forth = words ? next_word(text, at) : next_character(text, at);
    const auto caret = [&](size_t place) { return s.laid->caret(to_shown(field, text, place)); };
    const Rect now = caret(at);
    const auto leads_there = [&](size_t place) {
        const Rect then = caret(place);
        return then.y == now.y && (left ? then.x < now.x : then.x > now.x);
    };
    // Left usually leads to the place before. If that is at x 48, the caret at 40 and the place
    // after at 32, as in text that runs from right to left, the place after is taken. At the end
    // of a row neither may lie that way in the same row; then the usual one stands, and can lead
    // to another row.
    const size_t usual = left ? back : forth, other = left ? forth : back;
    return !leads_there(usual) && leads_there(other) ? other : usual;
}

// How much of a text is seen at once.
double page_around(const Box& box) {
    // A field with lines may be as high as all its text, so a page is measured by the nearest box
    // around it that clips.
    const Box* around = box.parent;
    while (around && !around->view->clips)
        around = around->parent;
    return (around ? around : &box)->size.height;
}

// The key's new place for the caret, if it has one.
std::optional<size_t> find_place(const Field& field, Box& box, const Input& input) {
    const auto& s = box.state<State>();
    const std::string& text = s.editor.text();
    const auto on_screen = [&](Point at) { return from_shown(field, text, s.laid->at(at)); };
    const Rect caret = caret_in(field, s);
    if (input.text == "Left" || input.text == "Right") {
        const bool left = input.text == "Left";
        const bool collapses = s.editor.start() != s.editor.end() && !input.shift;
        // Without shift, an arrow only gives up the selection and leaves the caret at its start or
        // end. With control, it goes on by a word from the caret.
        if (collapses && !input.control) return left ? s.editor.start() : s.editor.end();
        return step_aside(field, s, left, input.control);
    }
    // A point left of the text at the height of the caret finds the start of the row as it's laid,
    // which may be just a part of a longer line. End does the same from far to the right.
    if (input.text == "Home") return input.control ? 0 : on_screen({-1, caret.center().y});
    if (input.text == "End")
        return input.control ? text.size() : on_screen({1e9, caret.center().y});
    if (input.text == "Up") return caret.y <= 0 ? 0 : on_screen({caret.x, caret.y - 1});
    if (input.text == "Down")
        return caret.bottom() >= s.laid->size().height ? text.size()
                                                       : on_screen({caret.x, caret.bottom() + 1});
    if (!field.text || !field.has_lines) return {};
    // Two rows less than what is seen, so that some of it stays in sight, but at least one row:
    // with rows of 20, a height of 300 makes 260, and one of 50 makes 20 rather than 10.
    const double page = std::max(page_around(box) - 2 * caret.height, caret.height);
    const double up = caret.center().y - page, down = caret.center().y + page;
    if (input.text == "PageUp" && caret.y > 0) return on_screen({caret.x, std::max(up, 0.0)});
    if (input.text == "PageDown" && caret.bottom() < s.laid->size().height)
        return on_screen({caret.x, down});
    return {};
}

bool edit(const Field& field, Box& box, const Input& input) {
    auto& s = box.state<State>();
    if (input.control && input.text.size() == 1) {
        const FieldCommands can = commands(field, box);
        const auto step = [&](void (Editor::*way)()) {
            return field.text && (change(field, box, [&](Editor& e) { (e.*way)(); }), true);
        };
        switch (input.text[0]) {
            case 'A':
                return run(can.select_all);
            case 'C':
                return run(can.copy);
            case 'X':
                return run(can.cut);
            case 'V':
                return run(can.paste);
            case 'Y':
                return step(&Editor::redo);
            case 'Z':
                return step(input.shift ? &Editor::redo : &Editor::undo);
            default:
                return false;
        }
    }
    if (const auto place = find_place(field, box, input)) {
        // With shift the anchor stays and the selection reaches to the new place; else both ends
        // meet there.
        const size_t anchor = input.shift ? s.editor.anchor() : *place;
        change(field, box, [&](Editor& editor) { editor.select(anchor, *place); });
        return true;
    }
    if (!field.text) return false;
    if (input.text == "Backspace" || input.text == "Delete") {
        change(field, box, [&](Editor& editor) {
            const std::string& text = editor.text();
            size_t start = editor.start(), end = editor.end();
            if (start == end && input.text == "Delete")
                end = input.control ? next_word(text, end) : next_character(text, end);
            else if (start == end)
                start =
                    input.control ? previous_word(text, start) : previous_character(text, start);
            editor.erase(start, end);
        });
        return true;
    }
    // With lines and on_enter, Enter alone calls on_enter and shift makes a new line; without
    // on_enter, both make one. A field with neither leaves the key to others.
    if (input.text == "Enter" && field.has_lines && (input.shift || !field.on_enter)) {
        change(field, box, [&](Editor& editor) { editor.insert("\n", field.most); });
        return true;
    }
    if (input.text == "Enter" && field.on_enter) return field.on_enter(), true;
    return false;
}

std::pair<size_t, size_t> line_at(const std::string& text, size_t place) {
    // If no line end is found, npos + 1 is 0, the start of the text. Place 0 is handled apart, as
    // 0 - 1 would search from the end. In "ab\ncd", place 4 gives 3 and 5.
    const size_t before = place == 0 ? text.npos : text.rfind('\n', place - 1);
    return {before + 1, std::min(text.find('\n', place), text.size())};
}

// Selects by characters, words or lines, as often as the pointer was pressed before.
void select_by_pointer(const Field& field, Box& box, const Input& input) {
    auto& s = box.state<State>();
    const std::string& text = s.editor.text();
    const size_t place = from_shown(field, text, s.laid->at(input.at + Point{s.scrolled, 0}));
    std::pair<size_t, size_t> part{place, place};
    if (input.taps == 2 && !field.secret) part = word_at(text, place);
    // In a secret text, two taps take the line at once, since the bounds of a word would tell
    // where its blanks are.
    if (input.taps > 2 || (input.taps == 2 && field.secret)) part = line_at(text, place);
    if (input.kind == Input::press && !input.shift) s.held = part.first, s.held_end = part.second;
    if (input.kind == Input::press && input.shift) s.held = s.held_end = s.editor.anchor();
    // The part that was pressed first stays selected whichever way the pointer goes. With a word
    // held from 4 to 7, dragging to one from 0 to 3 selects from 7 back to 0, and dragging to one
    // from 8 to 12 selects from 4 to 12.
    const bool back = part.first < s.held;
    change(field, box, [&](Editor& editor) {
        editor.select(back ? s.held_end : s.held,
                      back ? part.first : std::max(part.second, s.held_end));
    });
    if (input.kind == Input::press) s.follows = false;  // it's in sight, and must stay there
}

void open_menu(const Field& field, Box& box, Rect place) {
    if (!field.on_menu) return;
    // The menu gets a function instead of the commands, so it can ask for those of the moment.
    // When the box is gone, all of them are empty.
    field.on_menu(place.moved(box.origin()), [field, self = box.weak_from_this()] {
        const auto box = self.lock();
        return box ? commands(field, *box) : FieldCommands();
    });
}

// A tap sets the caret. After a long press the finger selects words, and then there's the menu. All
// else is left to a list that may be around.
Claim touch(const Field& field, Box& box, Input input) {
    const bool ends = input.kind == Input::release;
    if (input.kind == Input::cancel || (!input.held && !ends)) return Claim::maybe;
    // Two taps stand for selecting by words. A finger that hasn't moved acts as a press and sets
    // anew what is held; once it has moved, it drags on from there.
    if (input.held) input.taps = 2;
    input.kind = input.moved == Point() ? Input::press : Input::drag;
    select_by_pointer(field, box, input);
    if (input.held && ends) open_menu(field, box, {input.at.x, input.at.y, 0, 0});
    return Claim::sure;
}

}  // namespace

Size Field::layout(Box& box, Size offered) const {
    auto& s = box.state<State>();
    const std::string& now = text ? **text : fixed;
    if (now != s.editor.text()) s.editor.set(now), s.tell();
    if (std::exchange(s.is_new, false)) {
        if (has_lines) s.editor.select(0, 0);  // as it's seen from its start
        if (takes_focus) box.take_focus();
    }
    // The caret may stand behind the last character, so its width is kept free where the text can
    // be written.
    const double caret_room = text ? kCaret : 0, room = offered.width - caret_room;
    const TextRoom text_room{.width = has_lines ? room : fill, .least_width = room};
    // A long text takes its time: not for each move of the caret, and only for the lines that
    // change.
    if (auto spans = make_spans(*this, s); !s.laid)
        s.laid.emplace(s.spans = std::move(spans), s.room = text_room);
    else if (spans != s.spans || text_room != s.room)
        s.laid = Paragraph(s.spans = std::move(spans), s.room = text_room, *s.laid);
    const Size whole = s.laid->size();
    const double line = scaled(style).line;
    // Its beginning says more to who doesn't write there.
    const double seen = (box.has_focus() ? caret_in(*this, s) : s.laid->caret(0)).x;
    // Scrolls no further than it takes to see the caret. With a width of 100 and the caret at 150,
    // 0 becomes 52, and the caret fills the last 2. The next line takes back what is too much once
    // the text is shorter.
    s.scrolled = std::clamp(s.scrolled, seen + caret_room - offered.width, seen);
    s.scrolled = std::clamp(s.scrolled, 0.0, std::max(whole.width - room, 0.0));
    if (std::exchange(s.follows, false))
        box.ui.after(0, [self = box.weak_from_this()] {  // when all have their places
            if (const auto box = self.lock()) box->ui.reveal(*box);
        });
    return {offered.width, std::max(whole.height, least_lines * line)};
}

void Field::paint(Box& box, Canvas& canvas) const {
    auto& s = box.state<State>();
    const bool has_focus = box.has_focus();
    canvas.save();
    canvas.clip(box.area());
    const bool is_empty = s.editor.text().empty() && !s.is_composing();
    if (const double shown = box.animate("hint", is_empty, kHintFades); shown > 0) {
        TextStyle look = scaled(style);  // smaller where that shows all of it
        // A hint 125 wide in a box of 100 gets 0.8 of its size; one that fits keeps its own.
        if (least_lines == 1) look.size *= std::min(box.size.width / text_width(hint, look), 1.0);
        canvas.paragraph(Paragraph({{hint, look, theme().soft.fade(shown)}},
                                   {.width = box.size.width, .lines = least_lines}),
                         {});
    }
    canvas.move({-s.scrolled, 0});
    const size_t start = to_shown(*this, s.editor.text(), s.editor.start());
    const size_t end = to_shown(*this, s.editor.text(), s.editor.end());
    if (has_focus && start != end)
        for (const Rect& area : s.laid->areas(start, end))
            canvas.fill(area, {theme().accent.light, theme().accent.dark, 0.2, 0.35});
    canvas.paragraph(*s.laid, {});

    const double still = box.ui.now - s.touched;
    // The caret is shown in the first half of each second: 0.7 after the last change it's hidden,
    // at 1.2 it's back, and after kRest it stays.
    if (has_focus && text && (still > kRest || std::fmod(still, 2 * kBlink) < kBlink)) {
        const Rect caret = caret_in(*this, s);
        canvas.fill({caret.x, caret.y + 1, kCaret, caret.height - 2},
                    error.empty() ? theme().accent : theme().mark, kCaret / 2);
    }
    canvas.restore();
    // Asks for the very moment when the caret comes or goes: 0.7 after the last change, that is in
    // 0.3. After kRest nothing more is asked, so a field at rest needs no painting.
    if (has_focus && text && still <= kRest)
        box.repaint_at(box.ui.now + kBlink - std::fmod(still, kBlink));
}

Claim Field::press(Box& box, const Input& input) const {
    if (input.finger) return touch(*this, box, input);
    if (input.kind == Input::press || (input.kind == Input::drag && input.moved != Point()))
        select_by_pointer(*this, box, input);
    return Claim::sure;
}

Claim Field::press_key(Box& box, const Input& input) const {
    if (input.text != "Menu" || !on_menu) return edit(*this, box, input) ? Claim::sure : Claim::no;
    // The place counts from the box, so the sum is the one in the window. If that is zero, the
    // menu opens at the caret.
    const bool by_pointer = input.at + box.origin() != Point();  // a key has none
    open_menu(*this, box, by_pointer ? Rect{input.at.x, input.at.y, 0, 0} : writing(box).place);
    return Claim::sure;
}

Claim Field::write(Box& box, const Input& input) const {
    // An input method knows the text as writing() tells it. In a secret field its places are among
    // dots and have to be turned back.
    if (input.kind == Input::select) {
        change(*this, box, [&](Editor& editor) {
            const std::string& now = editor.text();
            editor.select(from_shown(*this, now, input.anchor),
                          from_shown(*this, now, input.caret));
        });
        return Claim::sure;
    }
    const bool is_composed = input.kind == Input::compose;
    if (!text || (is_composed && secret)) return Claim::no;
    const std::string typed = taken(*this, std::string(input.text));
    // If `takes` leaves nothing over, the key is used up and what is selected stays. A text that
    // came empty goes on and removes the selection, by which Keyboard::write() can replace
    // something with nothing.
    if (!is_composed && typed.empty() && !input.text.empty()) return Claim::sure;
    change(*this, box, [&](Editor& editor) {
        is_composed ? editor.compose(input.text, input.caret) : editor.insert(typed, most);
    });
    return Claim::sure;
}

// Tells the text as it's shown, so of a secret one others get dots, and places among them. Before
// the first layout, the caret's place is empty.
Writing Field::writing(Box& box) const {
    const auto& s = box.state<State>();
    Rect place;
    if (s.laid) place = caret_in(*this, s).moved({-s.scrolled, 0});
    const std::string& now = s.editor.text();
    return {.text = shown(*this, now),
            .anchor = to_shown(*this, now, s.editor.anchor()),
            .caret = to_shown(*this, now, s.editor.caret()),
            .place = place,
            .secret = secret,
            .has_lines = has_lines,
            .can_change = text != nullptr,
            .is_sensitive = is_sensitive,
            .is_wrong = !error.empty()};
}

}  // namespace torvale
