#pragma once

#include <functional>
#include <string>
#include <vector>

#include "kit/layers/floats.h"

namespace torvale {

// Asks for a decision in the middle of the window. Each of its actions closes it. The last one is
// the one that's expected, unless it destroys something.
struct Dialog {
    struct Action {
        std::string name;
        std::function<void()> on_tap = {};
        bool destroys = false;
        bool closes = true;  // else it does so itself, when it's content
    };
    std::string title, text = {};
    View content = {};
    std::vector<Action> actions;
    bool can_dismiss = true;  // by a tap beside it, or Escape
    bool asks = false;        // for what is written in its content
    View build() const;
};

}  // namespace torvale
