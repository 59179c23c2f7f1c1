#pragma once

#include <string>
#include <vector>

#include "kit/layers/floats.h"
#include "toolkit/boxes/text.h"

namespace torvale {

// A card that tells what has happened, and what can be done about it.
struct Notice {
    static constexpr double width = fill;
    Glyph glyph;
    std::string title, text;
    std::vector<View> actions;  // text buttons
    bool is_error = false;
    View build() const;
};

// The same in a dialog, with nothing to be done.
void tell(Floats& floats, std::string text);

}  // namespace torvale
