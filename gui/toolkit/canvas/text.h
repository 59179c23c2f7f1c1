#pragma once

#include <string_view>

namespace torvale {

struct TextStyle {
    double size, line;  // of the letters, and of a line with the room around it
    int weight = 400;
    bool tabular = false;  // all figures equally wide, so that counting numbers stand still

    TextStyle strong(int heavier = 600) const { return {size, line, heavier, tabular}; }
    TextStyle figures() const { return {size, line, weight, true}; }
    bool operator==(const TextStyle&) const = default;
};

// The width of a text on one line.
double text_width(std::string_view text, TextStyle style);

}  // namespace torvale
