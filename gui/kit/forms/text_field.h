#pragma once

#include <functional>
#include <string>

#include "toolkit/view/view.h"

namespace torvale {

// A field to write in, with its frame. What is wrong with the text stands below it.
struct TextField {
    static constexpr double width = fill;
    Cell<std::string>* text;
    std::string name;
    std::string hint = name;  // as long as it's empty
    std::string error = {};
    int lines = 1;                         // as many are seen, more are scrolled
    int least_lines = 1;                   // there is always room for these
    size_t most = 0;                       // visible characters; 0: any number
    std::function<bool(char)> takes = {};  // leaves out what else is written; without it, nothing
    bool secret = false;                   // hidden until someone asks to see it
    bool filled = false;  // as in a dialog: a surface in place of the line around it
    bool takes_focus = false;
    std::function<void()> on_enter = {};
    View build() const;
};

// Leads to the first field of a form that turned out to be wrong. To be called in an `on_tap`.
void lead_to_error();

}  // namespace torvale
