#pragma once

#include <vector>

#include "toolkit/canvas/path.h"

namespace torvale {

// An icon, drawn on a grid of 24 by 24. It can be painted as an outline, filled, or on its way from
// one to the other. Each is a constant, known by who it is: another one of the same shapes is
// another.
class Glyph {
  public:
    enum Role {
        body,    // is what gets filled
        line,    // grows a little bolder meanwhile
        detail,  // inside of a body: is cut out of it once that is filled
    };
    struct Shape {
        Role role;
        Path path;
        bool solid = false;  // an area, not a line
    };
    using Shapes = std::vector<Shape>;

    constexpr explicit Glyph(Shapes (*draw)()) : draw_(draw) {}

    const Shapes& shapes() const;  // drawn when first needed
    constexpr bool operator==(const Glyph&) const = default;

  private:
    Shapes (*draw_)();
};

}  // namespace torvale
