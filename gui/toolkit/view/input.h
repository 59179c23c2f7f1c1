#pragma once

#include <cmath>
#include <cstddef>
#include <string>
#include <string_view>

#include "toolkit/canvas/geometry.h"

namespace torvale {

// What a pointer, a key, an input method or a screen reader does. `type`, `compose` and `select`
// come only to who writes: text, text that isn't decided yet, and a part of what is written.
struct Input {
    enum Kind { press, drag, release, cancel, wheel, key, type, compose, select } kind;
    Point at = {};  // in the box
    double by = 0;  // wheel: down is positive
    // What is written, or the name of a key: "Enter", "PageDown", with control also "A". "Menu"
    // asks for a context menu, also as the other mouse button.
    std::string_view text = {};
    double time = 0;
    Point moved = {}, speed = {};  // since the press; per second
    bool shift = false, control = false;
    bool finger = false;           // on a touch screen: less exact, and never just above something
    bool held = false;             // a finger that has first stayed in its place for a while
    int taps = 1;                  // press: 2 for a double click
    size_t anchor = 0, caret = 0;  // compose: where it is in the text; select: as in a Writing
    bool is_tap_key() const { return kind == key && (text == "Enter" || text == "Space"); }
    bool along(double Point::* axis) const {  // clearly dragged that way
        double way = std::abs(moved.*axis);
        return way > 8 && way >= std::max(std::abs(moved.x), std::abs(moved.y));
    }
    bool is_beside(Rect area) const {  // and was when it was pressed
        return !area.holds(at) && !area.holds(at - moved);
    }
};

// What a box that takes text tells the input method and screen readers.
struct Writing {
    std::string text;
    size_t anchor = 0, caret = 0;  // the selection's start and its moving end, in bytes
    Rect place;                    // of the caret, in the box
    bool secret = false, has_lines = false, can_change = true;
    bool is_sensitive = false;  // input methods don't learn from it
    bool is_wrong = false;      // as a form says

    bool operator==(const Writing&) const = default;
};

enum class Cursor { arrow, hand, text };

// A press is offered to each box from the uppermost one to the root. Who says `maybe` hears how
// it goes on, until one is `sure`: the others get a `cancel`.
enum class Claim { no, maybe, sure };

}  // namespace torvale
