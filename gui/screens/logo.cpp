/*
 * Draws the mark from one set of shapes, either straight onto a canvas or recorded into a picture,
 * both through the same drawing function.
 */
#include "screens/logo.h"

namespace torvale {

void draw_mark(Canvas& canvas, Rect area, Color ground) {
    constexpr Color kInk{0xFFFFFF, 0xFFFFFF};
    canvas.fill(area, ground, area.width / 4);
    canvas.save();
    // The shapes below lie on a grid 48 wide, so at width 64 each unit becomes 4/3. The restore at
    // the end keeps this move and zoom from what the caller draws next.
    canvas.move({area.x, area.y});
    canvas.zoom({0, 0, 0, 0}, area.width / 48);
    canvas.line(
        Path::line({{15.36, 13.92}, {15.36, 34.08, 8.64}, {32.64, 34.08, 8.64}, {32.64, 13.92}}),
        kInk, 5.04);
    canvas.fill(Path::circle({24, 22.2}, 3.24), kInk);
    canvas.restore();
}

Picture draw_mark(int size, Color ground) {
    Picture picture;
    const Rect all{0, 0, double(size), double(size)};
    picture.record({all.width, all.height}, 1,
                   [&](Canvas& canvas) { draw_mark(canvas, all, ground); });
    return picture;
}

void Mark::paint(Box& box, Canvas& canvas) const {
    draw_mark(canvas, box.area(), kBrandColor);
}

}  // namespace torvale
