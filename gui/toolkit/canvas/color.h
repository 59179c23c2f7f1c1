#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace torvale {

// Has a light and a dark side, as 0xRRGGBB. Which one is seen is decided while painting, so that
// nothing is built anew when the theme changes.
struct Color {
    uint32_t light = 0, dark = light;
    double alpha = 1, dark_alpha = alpha;

    Color fade(double part) const { return {light, dark, alpha * part, dark_alpha * part}; }
    Color solid() const { return {light, dark}; }
    Color mix(Color other, double part) const {  // 0: this one, 1: the other
        const auto side = [part](uint32_t from, uint32_t to) {
            uint32_t mixed = 0;
            for (const int shift : {16, 8, 0})
                mixed |=
                    uint32_t(std::lround(std::lerp(from >> shift & 255, to >> shift & 255, part)))
                    << shift;
            return mixed;
        };
        return {side(light, other.light), side(dark, other.dark),
                std::lerp(alpha, other.alpha, part), std::lerp(dark_alpha, other.dark_alpha, part)};
    }
    Color lit(double by) const {  // 1: as it is
        const auto side = [by](uint32_t rgb) {
            uint32_t brighter = 0;
            for (const int shift : {16, 8, 0})
                brighter |= uint32_t(std::min(std::lround((rgb >> shift & 255) * by), 255L))
                            << shift;
            return brighter;
        };
        return {side(light), side(dark), alpha, dark_alpha};
    }
    bool operator==(const Color&) const = default;
};

}  // namespace torvale
