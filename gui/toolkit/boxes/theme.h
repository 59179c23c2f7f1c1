/*
 * Holds the text styles, springs and colours that boxes share, and the types by which a box offers
 * text size, font and colours to what is in it. `scaled` and `theme` look these up from the place
 * of use, so a view needn't be handed them.
 */
#pragma once

#include <cmath>

#include "toolkit/view/view.h"

namespace torvale {

namespace type {
constexpr TextStyle page_title{24, 30, 600}, title2{22, 28}, title3{20, 25}, headline{17, 22, 600},
    body{17, 22}, subheadline{15, 20}, footnote{13, 18}, caption{12, 16}, dock{10, 12, 500};
}

struct TextSize {  // offered to all text: how much larger than usual the user wants it
    double factor = 1;
    bool operator==(const TextSize&) const = default;
};

struct TextFont {  // offered to all text
    FontFamily* family = nullptr;
    bool operator==(const TextFont&) const = default;
};

// Rounds the line but not the size: at a factor of 1.2, a line of 22 is 26.4 and becomes 26. Meant
// for a style as designed, once, since each call multiplies again.
inline TextStyle scaled(TextStyle style, const Box* box = doing.box) {  // as the user wants it
    const double factor = Box::nearest<TextSize>(box)->factor;
    style.size *= factor, style.line = std::round(style.line * factor);
    style.family = Box::nearest<TextFont>(box)->family;
    return style;
}

namespace springs {
constexpr Spring press{311, 20.92}, hold{1024, 57.6}, jelly{100, 8}, menu{400, 30.16},
    droplet{165, 20.55};
// `Scroll` also takes the stiffness of `glide` to work out how far a released list goes, so a
// softer one carries it further.
inline const Spring lens = Spring::lasting(0.4, 0.15), push = Spring::lasting(0.3, 0),
                    release = Spring::lasting(0.3, 0.15), fade = Spring::lasting(0.25, 0),
                    follow = Spring::lasting(0.12, 0), toggle = Spring::lasting(0.3, 0.25),
                    lift = Spring::lasting(0.15, 0), drop = Spring::lasting(0.25, 0),
                    settle = Spring::lasting(0.5, 0.32), scroll = Spring::lasting(0.18, 0),
                    glide = Spring::lasting(2, 0);
}  // namespace springs

struct Theme {  // the light and the dark side of each colour
    Color page{0xF5F5F4, 0x0F1117}, card{0xFFFFFF, 0x181B24}, header{0xE7E5E4, 0x13151C},
        pop{0xFFFFFF, 0x212531}, lens{0xF5F5F4, 0x2A2E3A}, lens_on_glass{0xFFDAD6, 0x250202},
        text{0x1C1917, 0xF1F5F9}, soft{0x6B6560, 0x9AA3B2}, outline{0xD6D3D1, 0x3A4050},
        line = text.fade(0.14), selected{0xFEF2F2, 0x2A1A20}, mark{0xAD181E, 0xF47C80},
        accent{0xCE2026, 0xF47C80}, success{0x15803D, 0x4ADE80}, warning{0xB45309, 0xFBBF24},
        calm{0xFEF2F2, 0x40090B}, on_calm{0x8F181C, 0xF47C80}, primary{0xCE2026},
        on_primary{0xFFFFFF}, danger{0xFF383C, 0xFF4245}, track{0xE7E5E4, 0x2A2E3A},
        shadow{0, 0, 0.08, 0.3}, scrim{0, 0, 0.2, 0.48};
    // `Themed` compares themes by this to tell whether to fade from the old look; a colour added
    // above is included by itself.
    bool operator==(const Theme&) const = default;
};

// Default members such as the colour of `Text` call this as the view is made, so they keep the
// colour found at that moment.
inline const Theme& theme() {
    return above<Theme>();
}

}  // namespace torvale
