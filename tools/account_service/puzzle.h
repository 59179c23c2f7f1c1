#pragma once

#include <string>

namespace torvale {

// A landscape with a gap, and the piece that fits it, as data URLs.
struct DrawnPuzzle {
    static constexpr int kWidth = 300, kHeight = 150, kPiece = 52;

    int gap_x = 0;
    int gap_y = 0;
    std::string background;
    std::string piece;

    static DrawnPuzzle draw();
};

}  // namespace torvale
