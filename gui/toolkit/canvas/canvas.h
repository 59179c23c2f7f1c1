#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "toolkit/canvas/color.h"
#include "toolkit/canvas/geometry.h"
#include "toolkit/canvas/glyph.h"
#include "toolkit/canvas/path.h"
#include "toolkit/canvas/text.h"

class QImage;
class QPainter;

namespace torvale {

class Canvas;
class Paragraph;
struct Line;

// The pixels of a picture, line by line: alpha, red, green and blue in a number each, the colours
// multiplied by alpha.
struct Pixels {
    uint32_t* first = nullptr;
    int width = 0, height = 0;

    uint32_t& at(int x, int y) const { return first[ptrdiff_t(y) * width + x]; }
};

// A recorded piece of the window: what is painted once can then be moved, and compared.
class Picture {
  public:
    // Draws all of it anew, or only the part that is given, in whole pixels.
    void record(Size size, double scale, const std::function<void(Canvas&)>& draw, Rect part = {});

    // Of an image file, whatever it holds; empty when that can't be shown.
    static Picture decode(Bytes file);

    bool operator==(const Picture& other) const;  // each pixel
    void drop() { pixels_.reset(); }
    Pixels pixels();
    explicit operator bool() const { return pixels_ != nullptr; }
    bool save(const std::string& path) const;
    uint64_t digest() const;             // another one for each look
    std::vector<uint8_t> bytes() const;  // alpha, red, green and blue of each pixel

  private:
    friend class Canvas;

    std::shared_ptr<QImage> pixels_;
};

// What happens to something painted as a whole.
struct Filter {
    double opacity = 1;
    double white = 0;  // how far each colour goes towards it
    double blur = 0;   // the deviation; what it reaches has to be in the area
};

// What a box paints with. Places are those of the box.
class Canvas {
  public:
    Canvas(QPainter& painter, double scale, Rect damage)
        : scale(scale), damage(damage), painter_(painter) {}

    void fill(Rect area, Color color, double radius = 0) { fill(area, color, radius, radius); }
    void fill(Rect area, Color color, double upper_radius, double lower_radius);
    void fill(const Path& path, Color color);
    void clear(Rect area);                                   // of all that was painted there
    void line(const Path& path, Color color, double width);  // with round ends
    void frame(Rect area, Color color, double width, double radius) {  // inside the area
        frame(area, color, width, radius, radius);
    }
    void frame(Rect area, Color color, double width, double upper_radius, double lower_radius);
    void shadow(Rect area, double radius, double down, double blur, Color color);
    void fall(Rect area, Color from, bool sideways = false);  // to nothing, downwards or leftwards

    void glyph(const Glyph& glyph, Rect area, Color color, double fill = 0);
    void emoji(std::string_view text, Rect area);
    void text(std::string_view text, Rect area, TextStyle style, Color color);  // cut with "…"
    void paragraph(const Paragraph& paragraph, Point at);
    void picture(const Picture& picture, Point at);
    void stretched(const Picture& picture, Rect area, double opacity = 1);

    // Until `restore`, everything is moved, zoomed or clipped.
    void save();
    void restore();
    void move(Point by);
    void zoom(Rect area, double factor) { zoom(area, factor, factor); }  // about its middle
    void zoom(Rect area, double across, double down);
    void clip(Rect area);
    void clip(const Path& path);

    // Paints the area as one picture. What overlaps in there doesn't shine through itself.
    void filtered(Rect area, const Filter& filter, const std::function<void(Canvas&)>& draw);

    // What has been painted in a part of the window so far, softened by this deviation and with so
    // many pixels for a logical one. Its own place there is told by `in_window`.
    Picture behind(Rect part, double detail, double blur) const;
    Rect in_window(Rect area) const;

    // The same area on whole pixels of the screen: its edges are sharp, and neighbours touch.
    Rect on_pixels(Rect area) const;

    const double scale;
    const Rect damage;  // in the window: boxes outside of it are skipped; empty: none is
    bool dark = false;  // which side of colours is seen

  private:
    void set(const Line& line, Point base, Color color);
    Rect seen() const;  // around what isn't clipped away; empty: it may be all

    QPainter& painter_;
    const Canvas* outer_ = nullptr;  // this one is painted on later
    Point offset_;                   // in the window, in its pixels
};

}  // namespace torvale
