#pragma once

#include <algorithm>
#include <string>

#include "toolkit/boxes/theme.h"

namespace torvale {

struct Text {
    std::string text;
    TextStyle style = type::body;
    Color color = theme().text;
    bool operator==(const Text&) const = default;
    Size layout(Box&, Size offered) const {
        return {std::min(offered.width, text_width(text, style)), style.line};
    }
    void paint(Box& box, Canvas& canvas) const { canvas.text(text, box.area(), style, color); }
};

struct Glyph {
    std::string name;
    double size = 24;
    Color color = theme().soft;
    bool filled = false;
    bool operator==(const Glyph&) const = default;
    Size layout(Box&, Size) const { return {size, size}; }
    void paint(Box& box, Canvas& canvas) const { canvas.glyph(name, box.area(), color, filled); }
};

struct Emoji {
    std::string text;
    bool operator==(const Emoji&) const = default;
    Size layout(Box&, Size) const { return {24, 24}; }
    void paint(Box& box, Canvas& canvas) const { canvas.emoji(text, box.area()); }
};

struct Gap {
    double size;
    bool operator==(const Gap&) const = default;
    Size layout(Box&, Size) const { return {size, size}; }
};

}  // namespace torvale
