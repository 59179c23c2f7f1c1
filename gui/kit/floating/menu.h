#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "toolkit/canvas/geometry.h"
#include "toolkit/canvas/glyph.h"

namespace torvale {

struct MenuItem {
    std::string name;
    std::function<void()> on_tap = {};  // none: disabled
    bool checked = false;
    std::optional<Glyph> glyph = {};
    bool opens_section = false;
};

// Grows out of the control that was tapped, over its end. To be called in an `on_tap`.
void open_menu(std::vector<MenuItem> items);

// Lies below a place in the window, or above it where there's no room. Keys still go to the box
// that has opened it, and the first press elsewhere closes it and means what is there. What the
// items read is followed as long as it's open.
void open_menu_at(Rect place, std::function<std::vector<MenuItem>()> items);

}  // namespace torvale
