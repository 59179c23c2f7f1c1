#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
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

struct Icon {
    Glyph glyph;
    double size = 24;
    Color color = theme().soft;
    double fill = 0;  // another one comes gradually
    bool operator==(const Icon&) const = default;
    Size layout(Box&, Size) const { return {size, size}; }
    void paint(Box& box, Canvas& canvas) const {
        const double now = box.animate("fill", fill, springs::fade);
        canvas.save();
        if (fill > now) canvas.zoom(box.area(), 1 + 0.1 * std::sin(std::numbers::pi * now));
        canvas.glyph(glyph, box.area(), color, std::clamp(now, 0.0, 1.0));
        canvas.restore();
    }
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
