#pragma once

#include <unicode/unistr.h>

#include <QColor>
#include <QPainterPath>
#include <string_view>
#include <utility>
#include <vector>

#include "toolkit/canvas/text.h"

struct UBiDi;

namespace torvale {

class Font;

// A visible character on its row. Ligatures are divided evenly.
struct TextCharacter {
    int start, end;  // in the text, in UTF-16
    double left, right;
    bool leftward;

    double width() const { return right - left; }
};

// Text of one style, ready to be painted from its baseline on.
struct Line {
    QPainterPath ink;                                    // takes the colour of the text
    std::vector<std::pair<QPainterPath, QColor>> emoji;  // bring their own colours
    double width = 0;
};

struct TextRun {
    size_t style;
    double left;
    Line line;
};

struct TextRow {
    std::vector<TextRun> runs;
    std::vector<TextCharacter> characters;  // from left to right
    double width = 0;
};

// A text whose order and characters are known, to be set in rows. It begins with the first style.
class TextSource {
  public:
    TextSource(icu::UnicodeString text,
               std::vector<std::pair<int, TextStyle>> styles);  // with ends
    TextSource(std::string_view utf8, TextStyle style);
    TextSource(const TextSource&) = delete;
    ~TextSource();

    TextRow row(int start, int end) const;
    TextRow cut_row(int start, int end, double width) const;  // its beginning and "…"
    bool runs_leftward() const;
    size_t style_at(int place) const;

    const icu::UnicodeString text;
    const std::vector<std::pair<int, TextStyle>> styles;

  private:
    void shape(int start, int end, bool leftward, size_t style, Font& font, TextRow& row) const;

    std::vector<int> stops_;  // between visible characters, with both ends
    UBiDi* order_;
};

}  // namespace torvale
