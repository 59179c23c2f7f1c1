#pragma once

#include "toolkit/canvas/canvas.h"
#include "toolkit/view/view.h"

namespace torvale {

inline constexpr Color kBrandColor{0xCE2026};

// The program's mark, on a ground of a colour.
void draw_mark(Canvas& canvas, Rect area, Color ground);
Picture draw_mark(int size, Color ground);

struct Mark {
    double size = 64;
    bool operator==(const Mark&) const = default;
    Size layout(Box&, Size) const { return {size, size}; }
    void paint(Box& box, Canvas& canvas) const;
};

}  // namespace torvale
