#pragma once

#include <string>
#include <string_view>

namespace torvale {

// The machine's fonts of one name, for a user who has chosen them. What they lack, the program's
// own have.
class FontFamily;
FontFamily* find_font_family(const std::string& name);  // null: the machine has none

struct TextStyle {
    double size, line;  // of the letters, and of a line with the room around it
    int weight = 400;
    bool tabular = false;          // all figures equally wide, so that counting numbers stand still
    FontFamily* family = nullptr;  // of the machine; none: the program's own fonts

    TextStyle strong(int heavier = 600) const { return {size, line, heavier, tabular, family}; }
    TextStyle figures() const { return {size, line, weight, true, family}; }
    bool operator==(const TextStyle&) const = default;
};

// The width of a text on one line.
double text_width(std::string_view text, TextStyle style);

}  // namespace torvale
