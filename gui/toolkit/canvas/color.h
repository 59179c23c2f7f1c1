#pragma once

#include <cstdint>

namespace torvale {

// Has a light and a dark side, as 0xRRGGBB. Which one is seen is decided while painting, so that
// nothing is built anew when the theme changes.
struct Color {
    uint32_t light = 0, dark = light;
    double alpha = 1, dark_alpha = alpha;

    Color fade(double part) const { return {light, dark, alpha * part, dark_alpha * part}; }
    Color solid() const { return {light, dark}; }
    bool operator==(const Color&) const = default;
};

}  // namespace torvale
