#pragma once

#include <QColor>
#include <QPainterPath>
#include <string_view>
#include <utility>
#include <vector>

#include "toolkit/canvas/text.h"

namespace torvale {

// One line of text, shaped and ready to be painted from its baseline on.
struct Line {
    QPainterPath ink;                                    // takes the colour of the text
    std::vector<std::pair<QPainterPath, QColor>> emoji;  // bring their own colours
    double width = 0;
};

const Line& line_of(std::string_view text, TextStyle style);

// The same line, or its beginning and "…" where it is wider.
const Line& line_within(double width, std::string_view text, TextStyle style);

}  // namespace torvale
