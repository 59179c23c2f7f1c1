#pragma once

#include "kit/glass/goo.h"

namespace torvale {

// How a menu comes out of its control and goes back, as two drops: the larger one becomes the menu,
// the smaller one carries the picture of the control.
struct Drops {
    static constexpr double opens_in = 0.45, closes_in = 0.5;  // seconds

    Goo shape;         // the menu is its pane
    double there = 1;  // how much the menu is there: beyond 1 while it swings

    static Drops opening(Rect menu, Rect control, double seconds);
    // Goes on from where the menu was after it had been open for so long.
    static Drops closing(Rect menu, Rect control, double opened, double seconds);
};

}  // namespace torvale
