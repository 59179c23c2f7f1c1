#pragma once

#include "kit/glass/goo.h"
#include "kit/glass/style.h"

namespace torvale {

struct GlassGlow {  // a soft light on a pane
    Point middle;
    double radius = 1, strength = 0;
    bool operator==(const GlassGlow&) const = default;
};

// A picture of what lies behind, and where it is: both in the units of the pane.
struct Behind {
    Pixels pixels;
    Rect place;
};

struct Pane {
    Goo shape;
    GlassStyle style;
    GlassGlow glow;
    Behind behind, haze;  // haze: the softer one, if the style has some
    double light = 0.5;   // of all that lies behind
    Rect place;           // what is painted
};

// Draws a pane with the light that comes through it. It knows neither windows nor painters, so that
// a program on a graphics card can take its place.
class GlassProgram {
  public:
    virtual ~GlassProgram() = default;
    virtual void draw(const Pane& pane, Pixels to) const = 0;
};

const GlassProgram& glass_on_processor();

}  // namespace torvale
