#pragma once

#include <optional>
#include <string>

#include "kit/layers/tooltip.h"
#include "toolkit/boxes/text.h"

namespace torvale {

// A name as long as others have made it. Where it's cut, a tooltip tells all of it.
struct LongName {
    Text text;
    View child = text;
    void hover(Box& box, std::optional<Point> at) const { tooltip(box).hover(box, at); }
    Claim press(Box& box, const Input& input) const { return tooltip(box).press(box, input); }
    Claim press_key(Box& box, const Input& input) const {
        return tooltip(box).press_key(box, input);
    }

  private:
    static Tooltip tooltip(const Box& box) {
        Box& shown = *box.children[0];
        const Access told = shown.view->access(shown);
        return {told.is_cut ? told.name : ""};
    }
};

}  // namespace torvale
