#pragma once

#include <cstddef>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "toolkit/canvas/color.h"
#include "toolkit/canvas/geometry.h"
#include "toolkit/canvas/text.h"

namespace torvale {

// A part of a paragraph with a look of its own.
struct Span {
    std::string text;
    TextStyle style;
    Color color;
    bool underlined = false;

    bool operator==(const Span&) const = default;
};

struct TextRoom {
    double width = std::numeric_limits<double>::infinity();
    int lines = std::numeric_limits<int>::max();  // the last one is cut with "…"
    double align = 0;                             // 0: where the text starts, 1: where it ends
    double least_width = 0;

    bool operator==(const TextRoom&) const = default;
};

// Text in several styles, broken into lines where it needs to be, in either direction. Places in it
// are those of breaks.h, counted over all spans.
class Paragraph {
  public:
    explicit Paragraph(std::vector<Span> spans, TextRoom room = {});  // at least one span

    // The same, but quick where most lines are as they were in another one: for a long text that
    // somebody writes.
    Paragraph(std::vector<Span> spans, TextRoom room, const Paragraph& before);

    Size size() const;
    bool is_cut() const;

    size_t at(Point point) const;                             // the nearest place
    Rect caret(size_t place) const;                           // a line without width
    std::vector<Rect> areas(size_t start, size_t end) const;  // what a selection covers

  private:
    friend class Canvas;
    struct Laid;

    std::shared_ptr<const Laid> laid_;
};

}  // namespace torvale
