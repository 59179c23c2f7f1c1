#pragma once

#include "toolkit/canvas/geometry.h"
#include "toolkit/canvas/path.h"

namespace torvale {

// A pane and a small pill beside it that melt together, as two drops of a liquid do when they are
// nearer than `reach`. Without a pill it's just a pane.
struct Goo {
    Rect pane;
    double radius = 0;  // of the pane's corners
    Rect pill = {};
    double reach = 28;

    double depth() const;  // how much further than `reach` the whole pill lies in the pane
    double distance(Point at) const;  // from the outline; inside it's negative
    Path outline() const;
    bool operator==(const Goo&) const = default;
};

}  // namespace torvale
