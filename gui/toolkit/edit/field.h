#pragma once

#include <functional>
#include <string>

#include "toolkit/boxes/text.h"

namespace torvale {

// What can be done with a field's text right now. What can't is empty.
struct FieldCommands {
    std::function<void()> copy, cut, paste, select_all;
};

// Text to be written, or just to be selected and copied. It has no surface of its own: who holds it
// gives it one, and may ask `box.has_focus()`.
struct Field {
    static constexpr double width = fill;

    Cell<std::string>* text = nullptr;  // changes with each key; others may change it too
    std::string fixed = {};             // without a cell: what can't be changed
    std::string name = {};
    std::string hint = {};  // while there is no text
    TextStyle style = type::body;
    Color color = theme().text;
    bool has_lines = false;  // as high as the text; else it has one line, which scrolls
    int least_lines = 1;     // as high as these when there are fewer
    size_t most = 0;         // visible characters; 0: any number
    std::function<bool(char)> takes = {};  // leaves out what else is written; without it, nothing
    bool secret = false;                   // hidden
    bool is_sensitive = false;             // as a password is, also while it's shown
    std::string error = {};                // what is wrong with what is written
    bool takes_focus = false;              // as soon as it's there
    std::function<void()> on_enter = {};   // without it, who is around hears the key
    // A menu is wanted at that place in the window. What a view reads by the function, it follows.
    std::function<void(Rect, std::function<FieldCommands()>)> on_menu = {};

    Size layout(Box& box, Size offered) const;
    void paint(Box& box, Canvas& canvas) const;
    Claim press(Box& box, const Input& input) const;
    Claim press_key(Box& box, const Input& input) const;
    Claim write(Box& box, const Input& input) const;
    Writing writing(Box& box) const;
    Access access(Box& box) const {
        if (!text && name.empty()) return {Role::text, fixed};
        return {.role = Role::field,
                .name = name.empty() ? hint : name,
                .value = writing(box).text,
                .details = error};
    }
};

}  // namespace torvale
