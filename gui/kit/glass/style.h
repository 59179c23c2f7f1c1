#pragma once

#include <optional>

#include "toolkit/boxes/theme.h"

namespace torvale {

// The line around a pane and the light that runs along it, by the pane's width.
struct GlassRim {
    double ends = 0, shoulders = 0, middle = 0;  // how dark the line is there
    double shine = 0;                            // the light inside of it

    GlassRim scaled(double part) const;
    bool operator==(const GlassRim&) const = default;
};

// What a pane of glass does to the light that comes through it. Lengths are logical pixels, the
// rest are parts. Each of them is for one side of the colours.
struct GlassStyle {
    struct Tint {
        uint32_t color = 0;
        double alpha = 0;
        bool operator==(const Tint&) const = default;
    };
    Tint tint;
    double contrast = 0;                 // to what lies behind: lighter, or with a minus darker
    double blur = 2.5;                   // as a deviation
    double haze = 0, haze_blur = 0;      // so much of a second, softer picture
    double refraction = 60, bezel = 20;  // how far the light is bent, and how near to the edge
    bool seamless = false;               // at the edge itself it isn't, so that letters go on
    double saturation = 1.5, brightness = 1;
    double rim = 0.6, rim_width = 1.3;
    double shade = 0, end_shade = 0;  // towards the lower edge, and towards both ends
    double dispersion = 0;            // how far red and blue are apart
    double hairline = 0;
    std::optional<double> hairline_side = {};
    GlassRim edge = {};
    struct Shadow {  // around it: none is seen through it
        double down = 0, blur = 0, alpha = 0;
        bool operator==(const Shadow&) const = default;
    } shadow = {};

    // Of what floats on a page, also in a colour, of the dock, of menus and dialogs, of banners,
    // and of a lens.
    static GlassStyle regular(bool dark);
    static GlassStyle tinted(bool dark, uint32_t color);
    static GlassStyle pill(bool dark);
    static GlassStyle menu(bool dark);
    static GlassStyle dialog(bool dark);
    static GlassStyle banner(bool dark, std::optional<uint32_t> color = {});
    static GlassStyle lens(bool dark);
    static GlassStyle lens_content(bool dark);

    GlassStyle scaled(double part) const;  // 0: it can't be seen
    GlassStyle mixed(const GlassStyle& other, double part) const;
    bool operator==(const GlassStyle&) const = default;
};

// Whether panes are of glass around here. Offered by who wants that; else they are opaque.
struct GlassRoom {
    bool on = false;
    bool fine = true;  // else haze and dispersion are left out
    bool operator==(const GlassRoom&) const = default;
};

}  // namespace torvale
