#pragma once

#include "toolkit/canvas/glyph.h"

// The icons of the program.
namespace torvale::glyphs {

extern const Glyph dashboard, gear, power, refresh, check, chevron, up_down, back, cross, more,
    more_upright;
extern const Glyph routing, language, brush, info, warning, pin, eye, crossed_eye;
extern const Glyph open_outside, no_connection, padlock, left_right;
extern const Glyph cut, copy, paste, select_all;

}  // namespace torvale::glyphs
