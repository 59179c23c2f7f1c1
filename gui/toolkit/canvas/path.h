#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "toolkit/canvas/geometry.h"

class QPainterPath;

namespace torvale {

// An outline, to be filled or drawn as a line.
class Path {
  public:
    struct Corner {
        double x, y, radius = 0;
    };

    static Path parse(std::string_view svg);  // what SVG calls path data
    static Path line(const std::vector<Corner>& corners);
    static Path polygon(const std::vector<Corner>& corners);
    static Path circle(Point center, double radius);
    static Path arc(Point center, double radius, double start, double sweep);  // clockwise from 3 h

    // With corners that bend gradually, as far as the sides have room for it. They look softer than
    // parts of a circle, which begin all at once.
    static Path box(Rect area, double radius) { return box(area, radius, radius); }
    static Path box(Rect area, double upper_radius, double lower_radius);

    Path without(const Path& hole) const;
    Path united(const Path& other) const;  // around both, and what is between is gone
    bool holds(Point at) const;

    bool operator==(const Path& other) const;

    const QPainterPath& outline() const { return *outline_; }

  private:
    explicit Path(QPainterPath outline);

    std::shared_ptr<const QPainterPath> outline_;
};

}  // namespace torvale
