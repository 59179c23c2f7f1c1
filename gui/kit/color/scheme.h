#pragma once

#include <array>
#include <cstdint>

#include "toolkit/canvas/color.h"

namespace torvale {

enum class SchemeStyle { vivid, tinted, soft, monochrome };

struct Fill {
    Color color, ink;  // and what is drawn on it
    bool operator==(const Fill&) const = default;
};

// All colours of the program by their roles, each with its light and its dark side. What starts
// with `on_` is readable on the role that follows.
struct Scheme {
    Color primary, on_primary, primary_container, on_primary_container, primary_fixed;
    Color secondary, secondary_container, on_secondary_container;
    Color tertiary, tertiary_container, on_tertiary_container;
    Color error, on_error, error_container, on_error_container;
    Color surface, on_surface, surface_bright, container_lowest, container_low, container,
        container_high, container_highest;
    Color on_surface_variant, outline, outline_variant, shadow, scrim;
    Color inverse_surface, on_inverse_surface, inverse_primary;
    Fill success, warning, failure;
    std::array<Fill, 4> badges;  // of connection, data, settings and system

    bool operator==(const Scheme&) const = default;
};

Scheme seeded_scheme(uint32_t seed, SchemeStyle style = SchemeStyle::vivid);

// The program's own colours over a seeded scheme.
Scheme branded(Scheme scheme);

// For what floats above the page: the dark side is a step lighter there.
Scheme elevated(Scheme scheme);

// A dark side that begins at black, with the same steps between its surfaces.
Scheme pure_black(Scheme scheme);

// Calm fills for notices, whatever the scheme.
Fill success_container();
Fill warning_container();

}  // namespace torvale
