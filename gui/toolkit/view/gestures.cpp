// Who hears the keys and the pointer of a window.
#include <algorithm>
#include <cmath>
#include <utility>

#include "toolkit/view/focus.h"
#include "toolkit/view/ui.h"

namespace torvale {

constexpr double kLongPress = 0.5;

// Serves for drags and for the distance between two taps that belong together.
double shake_of(const Input& input) {  // a hand moves so far without meaning it
    return input.finger ? 18 : 5;
}

namespace {

Box* find_written(Box& box) {
    if (box.view->writes) return &box;
    for (const auto& child : box.children)
        if (Box* const found = find_written(*child)) return found;
    return nullptr;
}

// What is written in the field whose frame has this box in it.
Box* field_around(Box* box) {
    while (box && !box->view->is_field)
        box = box->parent;
    return box ? find_written(*box) : nullptr;
}

}  // namespace

// One hidden or inert box around it is enough to make it unreachable.
bool Ui::can_reach(const Box* box) const {
    if (!box) return false;
    for (; box; box = box->parent)
        if (box->hidden || box->inert) return false;
    return true;
}

void Ui::set_focus(Box* box) {
    if (focus_ == box) return;
    // A focus that can't be reached now is remembered, so that `return_focus` can give it back.
    if (box && focus_ && !can_reach(focus_)) covered_focus_.push_back(focus_->weak_from_this());
    for (Box* one : {std::exchange(focus_, box), box})
        if (one) one->repaint();
    tell_flags();
    stir();
}

// What has covered the focus, and had it since, is gone.
void Ui::return_focus() {
    while (!covered_focus_.empty()) {
        const auto box = covered_focus_.back().lock();
        if (box && !can_reach(box.get())) return;
        // Removed first, because `set_focus` may add to the same list.
        covered_focus_.pop_back();
        if (box && !can_reach(focus_)) return set_focus(box.get());
    }
}

// Tab and Backtab go through everything usable and around at the ends. Enter goes from field to
// field and stops at the last. Arrows keep to the part of the window that has the focus and go by
// position.
void Ui::move_focus(std::string_view key) {
    const bool by_enter = key == "Enter", by_arrow = !by_enter && key != "Tab" && key != "Backtab";
    const auto part = [](const Box* box) {
        while (box && !box->view->apart)
            box = box->parent;
        return box;
    };
    auto boxes = seen(true);
    std::erase_if(boxes, [&](Box* box) {
        const bool can_use =
            box->view->presses || (box->view->writes && box->view->writing(*box).can_change);
        return !can_use || (by_enter && !box->view->writes) ||
               (by_arrow && part(box) != part(focus_));
    });
    if (boxes.empty()) return;
    // Reversed, so that the next one in the list is the previous one on the screen.
    if (key == "Backtab") std::ranges::reverse(boxes);
    const auto it = std::ranges::find(boxes, focus_);
    const bool is_last = it != boxes.end() && it + 1 == boxes.end();
    if (by_enter && is_last) return;
    // Without a focus in the list it begins with the first, for arrows too.
    Box* next = it == boxes.end() || is_last ? boxes[0] : it[1];
    if (it != boxes.end() && by_arrow) next = find_that_way(key, boxes);
    lead_to(next);
}

// First in the list or page that has the focus, then in what is around that.
Box* Ui::find_that_way(std::string_view arrow, const std::vector<Box*>& boxes) const {
    const auto place = [](const Box* box) { return box->area().moved(box->origin()); };
    for (const Box* around = focus_; around; around = around->parent) {
        // Tries the boxes that clip and finally the root. A list is therefore left only when
        // nothing in it lies that way.
        if (around->parent && !around->view->clips) continue;
        std::vector<Box*> inside;
        std::vector<Rect> areas;
        for (Box* box : boxes)
            if (around->holds(box)) inside.push_back(box), areas.push_back(place(box));
        if (const auto found = next_that_way(arrow, place(focus_), areas)) return inside[*found];
    }
    // Nothing lies that way, so the focus stays where it is.
    return focus_;
}

void Ui::lead_to(Box* next) {
    set_focus(next);
    reveal(*next);
}

// Asks the boxes around it, from the inside out, to bring the area into view. At each step the
// area is expressed in the coordinates of the next box.
void Ui::reveal(Box& box) {
    Rect area = box.view->writes ? box.view->writing(box).place : box.area();
    Point from = box.at;
    for (Box* around = box.parent; around; from = around->at, around = around->parent) {
        area = area.moved(from);
        around->view->reveal(*around, area);
        if (!around->view->clips) continue;  // else that brings it into its own area
        // From here on the area counts as scrolled into view, so the outer boxes get its new
        // place. In a list 200 high, an area 40 high at 500 is now taken to be at 160. The inner
        // maximum keeps the range valid for an area larger than the box.
        area.x = std::clamp(area.x, 0.0, std::max(around->size.width - area.width, 0.0));
        area.y = std::clamp(area.y, 0.0, std::max(around->size.height - area.height, 0.0));
    }
}

void Ui::lead_to_wrong_field() {
    for (Box* box : seen(true))
        if (box->view->writes && box->view->writing(*box).is_wrong) return lead_to(box);
}

void Ui::tell_flags() {
    stale_flags_ = false;
    // The focus counts for the boxes around it as well, as each asks whether it holds the focus.
    const auto visit = [&](this auto& self, Box& box) -> void {
        if (box.has_focus_) *box.has_focus_ = box.holds(focus_);
        if (box.hovered_) *box.hovered_ = std::ranges::count(hovered_, &box) > 0;
        for (auto& child : box.children)
            self(*child);
    };
    visit(*root_);
}

void Ui::hover(std::optional<Point> at) {
    pointer_ = at;
    // Brings `hovered_` up to date before the loop tells the boxes where the pointer is.
    follow_pointer();
    for (Box* box : hovered_)
        if (at && box->view->hovers) box->view->hover(*box, *at - box->origin());
}

// Also when something else has come below a pointer that is still. What is pressed keeps it.
void Ui::follow_pointer() {
    if (!rivals_.empty()) return;
    std::vector<Box*> chain;
    if (pointer_)
        for (Box* box = uppermost(*pointer_); box; box = box->parent)
            chain.push_back(box);
    if (chain == hovered_) return;
    // The new chain is in place before the boxes that were left hear that the pointer is gone.
    for (Box* box : std::exchange(hovered_, chain))
        if (box->view->hovers && !std::ranges::count(chain, box)) box->view->hover(*box, {});
    tell_flags();
}

Cursor Ui::cursor() const {
    // Begins with the innermost box, so a button within a field shows the hand.
    for (const Box* box : hovered_) {
        if (box->view->writes) return Cursor::text;
        if (box->view->presses) return Cursor::hand;
    }
    return Cursor::arrow;
}

std::optional<Writing> Ui::writing() const {
    if (!focus_ || !focus_->view->writes || !can_reach(focus_)) return {};
    Writing writing = focus_->view->writing(*focus_);
    // From the box's own coordinates to the window's.
    writing.place = writing.place.moved(focus_->origin());
    return writing;
}

// Finds the box that a point belongs to, or none. It must have been painted there, but its slop
// lets it be hit a little beyond its edge.
Box* Ui::uppermost(Point at) const {
    Box* found = nullptr;
    for (Box* box : seen())  // the last one is the uppermost
        if ((box->view->hears || box->view->hovers || box->view->is_field) &&
            box->painted_.holds(at) &&
            box->area().grown(box->view->slop).holds(at - box->origin()) &&
            box->view->holds(*box, at - box->origin()))
            found = box;
    Box* const field = field_around(found);
    // A button beside the text stays the answer. A box that holds the field gives way to it, so a
    // press on the frame reaches the text.
    if (!field || !found->holds(field)) return found;
    // With a field that ends at 300, a point at 310 stays with the list around it and one at 100
    // goes to the field.
    const bool is_on_track =
        !found->view->is_field && at.x >= field->origin().x + field->size.width;
    return is_on_track ? found : field;  // a list's thumb moves beside the text
}

Claim Ui::offer(Box* box, Input input) {
    input.at = input.at - box->origin();
    // What is read while handling input must not make the box repeat anything when it changes.
    const Now asked(box, Phase::input);
    return box->view->input(*box, input);
}

bool Ui::input(Input input) {
    // Time doesn't run backwards, even if an event comes late.
    now = std::max(now, input.time);
    stir();
    switch (input.kind) {
        case Input::type:
        case Input::compose:
        case Input::select:
            return writing() && offer(focus_, input) != Claim::no;
        case Input::key:
            return press_key(input);
        // Goes outwards until a box takes it, without touching a running gesture.
        case Input::wheel:
            for (Box* box = uppermost(input.at); box; box = box->parent)
                if (offer(box, input) != Claim::no) return true;
            return false;
        case Input::press:
            // Gathers the rivals. The press itself is offered to them by `follow_gesture` below.
            begin_gesture(input);
            break;
        default:
            break;
    }
    return follow_gesture(input);
}

bool Ui::press_key(const Input& input) {
    const bool is_arrow =
        input.text == "Up" || input.text == "Down" || input.text == "Left" || input.text == "Right";
    const bool is_tab = input.text == "Tab" || input.text == "Backtab";
    // From now on the focus is shown as one led by keys. Arrows that move within a text don't
    // count.
    if (is_tab || input.text == "Enter" || (is_arrow && !writing())) {
        keyboard_ = true;
        if (focus_) focus_->repaint();
    }
    if (input.is_tap_key())  // it may change what the pointer is told, until that moves again
        for (Box* box : hovered_)
            if (box->view->hovers) box->view->hover(*box, {});
    // Comes before any box is asked, so none can keep Tab for itself.
    if (is_tab) return move_focus(input.text), true;
    const bool by_pointer = input.text == "Menu" && input.at != Point();
    // A menu opened at a point belongs to what is there, other keys to the focus if it can be
    // reached.
    Box* const to = by_pointer ? uppermost(input.at) : can_reach(focus_) ? focus_ : nullptr;
    if (by_pointer && to && to->view->writes) set_focus(to);
    std::vector<Box*> asked;  // the closest first; without a focus, the uppermost
    for (Box* box = to; box; box = box->parent)
        asked.push_back(box);
    // What lies above all else is left first, wherever the focus is.
    if ((!to && !by_pointer) || input.text == "Escape") asked = seen(), std::ranges::reverse(asked);
    for (Box* box : asked) {
        // A key may mean any list or dialog around the focus, but no other button.
        const bool meant = box == focus_ || !(box->view->presses || box->view->writes);
        if (meant && offer(box, input) != Claim::no) return true;
    }
    // Nobody wanted Enter, so it leads to the next field. It counts as used even in the last one.
    if (input.text == "Enter" && writing()) return move_focus(input.text), true;
    if (is_arrow) move_focus(input.text);
    return is_arrow;
}

// What was pressed has the keyboard from now on, but for a button within the field that has it.
void Ui::focus_pressed() {
    Box* to = uppermost(pressed_);
    // Something else lies there now than what was pressed, so the focus stays.
    if (to != meant_.lock().get()) return;
    Box* const field = field_around(to);
    while (to && !to->view->presses && !to->view->writes)
        to = to->parent;
    const bool is_button = to && to->view->presses;
    if (field && (!is_button || field == focus_)) to = field;
    // A press beside everything takes the focus from a field, but not from a button.
    if (to || writing()) set_focus(to);
}

void Ui::begin_gesture(const Input& input) {
    if (!rivals_.empty()) follow_gesture({.kind = Input::cancel});  // its end got lost
    if (input.finger) hover({});
    if (std::exchange(keyboard_, false) && focus_) focus_->repaint();
    // Measured from the press before, so it has to precede the line that overwrites `pressed_`.
    const Point way = input.at - pressed_;
    const bool again =
        !dragged_ && now - meant_at_ < 0.4 && std::hypot(way.x, way.y) < shake_of(input);
    trail_.clear(), pressed_ = input.at, dragged_ = held_ = false;
    Box* const pressed = uppermost(input.at);
    // The second of two quick taps has met another box, one that has just appeared. It must not
    // click that.
    only_drags_ = again && pressed != meant_.lock().get();
    taps_ = again && !only_drags_ ? taps_ + 1 : 1;
    if (only_drags_) return;
    meant_ = pressed ? pressed->weak_from_this() : std::weak_ptr<Box>(), meant_at_ = now;
    bool button = false;  // of those in each other, the inner one
    // Of nested buttons the innermost competes alone, but lists and pages around it compete as
    // well, since the press may turn into a drag.
    for (Box* to = pressed; to; to = to->parent)
        if (!to->view->presses || !std::exchange(button, true)) rivals_.push_back(to);
    // A mouse gives the focus at once. A finger may be about to scroll, so it does that on release
    // or after a long press.
    if (!input.finger) return focus_pressed();
    after(kLongPress, [this, began = meant_at_] {
        // The time of the press tells whether this is still the same gesture.
        if (rivals_.empty() || dragged_ || meant_at_ != began) return;
        held_ = true;
        focus_pressed();
        // A drag that doesn't move, to let the rivals know that the finger is being held.
        follow_gesture({.kind = Input::drag, .at = pressed_, .time = now, .finger = true});
    });
}

// What has come since the first of two clicks can be moved, but isn't meant by the second one.
void Ui::begin_drag(Input input) {
    for (Box* to = uppermost(pressed_); to; to = to->parent)
        if (!to->view->presses && !to->view->writes) rivals_.push_back(to);
    // The boxes haven't heard of this gesture yet, so they get its press at the old point before
    // the drag. As that point is no distance away, this doesn't call itself again.
    input.kind = Input::press, input.at = pressed_;
    follow_gesture(input);
}

bool Ui::follow_gesture(Input input) {
    if (only_drags_ && input.kind == Input::release) input.kind = Input::cancel;
    // A cancel brings no place of its own, so the last known one is used.
    if (input.kind == Input::cancel && !trail_.empty()) input.at = trail_.back().second;
    const Point way = input.at - pressed_;
    const bool is_away = std::hypot(way.x, way.y) >= shake_of(input);
    if (only_drags_ && is_away && !dragged_) begin_drag(input);
    // Stays true even if the pointer comes back.
    dragged_ |= is_away;
    // Until then the pointer counts as still. A mouse that has moved by 4 reports no movement; at
    // 5 it reports all of it.
    if (!dragged_) input.at = pressed_;
    input.held = held_;
    if (input.finger && input.kind == Input::release && !dragged_ && !held_) focus_pressed();
    // The speed is taken over the last tenth of a second: 30 further in 0.05 gives 600. Without
    // time between the points it isn't set.
    std::erase_if(trail_, [&](auto& point) { return point.first < now - 0.1; });
    trail_.emplace_back(now, input.at);
    const double past = now - trail_[0].first;
    if (past > 0) input.speed = (input.at - trail_[0].second) * (1 / past);
    input.moved = input.at - pressed_, input.taps = taps_;

    const auto can_hear = [this](const Box* box) { return can_reach(box); };
    // When the page with all the rivals leaves, a box that takes over can go on with the same
    // movement. The old ones are cancelled below.
    if (!rivals_.empty() && std::ranges::none_of(rivals_, can_hear)) {
        Box* to = uppermost(input.at);
        while (to && !to->view->takes_over)
            to = to->parent;
        if (to) rivals_.push_back(to);
    }

    Input ended = input;
    ended.kind = Input::cancel;
    std::vector<Box*> left;
    Box* winner = nullptr;
    // The list is emptied before boxes are called and filled again with those that remain.
    for (Box* box : std::exchange(rivals_, {})) {
        const bool out = winner || !can_reach(box);  // or on a page that leaves
        const Claim claim = offer(box, out ? ended : input);
        if (out) continue;
        if (claim == Claim::maybe) left.push_back(box);
        if (claim != Claim::sure) continue;
        // Those asked before the winner had hopes and must hear that it's over. If a button says
        // maybe and the list around it is sure of a drag, the button is cancelled and the list
        // goes on alone. A box that says no is dropped without a cancel.
        for (Box* other : std::exchange(left, {}))
            offer(other, ended);
        left = {winner = box}, only_drags_ = false;
    }
    // After a release or a cancel nobody remains, which also lets the pointer hover again.
    if (input.kind != Input::release && input.kind != Input::cancel) rivals_ = left;
    return !left.empty();
}

}  // namespace torvale
