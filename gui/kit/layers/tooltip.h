#pragma once

#include <optional>
#include <string>

#include "toolkit/view/view.h"

namespace torvale {

// Says what something is while the pointer is over it, or for a moment after a long press.
struct Tooltip {
    std::string text;
    View child;
    bool holds(Box& box, Point at) const {
        Box& shown = *box.children[0];
        return shown.view->holds(shown, at - shown.at);
    }
    void hover(Box& box, std::optional<Point> at) const;
    Claim press(Box& box, const Input& input) const;
    Claim press_key(Box& box, const Input& input) const;

  private:
    void show(Box& box) const;
};

}  // namespace torvale
