#pragma once

#include <functional>
#include <string>

#include "toolkit/edit/field.h"

namespace torvale {

// What can be done with the text of the field that has the focus, whatever is selected meanwhile.
// To be called in its `on_menu`.
void open_editing_menu(Rect place, std::function<FieldCommands()> commands);

// A text that somebody may want to select and copy.
struct SelectableText {
    std::string text;
    std::string name = {};  // to who doesn't see it; empty: it's just read
    TextStyle style = type::body;
    Color color = theme().text;
    View build() const;
};

}  // namespace torvale
