#pragma once

#include <string>
#include <utility>

#include "toolkit/view/view.h"

namespace torvale {

// Keeps its box, and so states and motions, wherever it's shown next: one place at a time.
struct Roaming {
    static constexpr bool roams = true;
    std::string key;  // in the whole window
    View child;
};

struct Shade {  // which side of the colours is seen
    const Cell<bool>* dark;
    View child;
    double bleed() const { return 32; }
    void paint(Box& box, Canvas& canvas) const {
        bool outer = std::exchange(canvas.dark, **dark);
        box.paint_children(canvas);
        canvas.dark = outer;
    }
};

}  // namespace torvale
