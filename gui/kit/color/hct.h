#pragma once

#include <cstdint>

namespace torvale {

// A colour as it is seen: its hue in degrees, how colourful it is, and its tone from black at 0 to
// white at 100. How well two colours can be read on each other follows from their tones alone.
struct Hct {
    explicit Hct(uint32_t rgb);

    // The closest colour that a screen has. It keeps hue and tone, and may be less colourful.
    Hct(double hue, double chroma, double tone);

    uint32_t rgb;
    double hue, chroma, tone;
};

uint32_t shift_tone(uint32_t rgb, double by);
double warmth(uint32_t rgb);  // above 0 towards orange, below towards blue

// The contrast of two tones, from 1 to 21, and the tone that has it with another one; where none
// has, white or black.
double contrast(double tone, double other);
double lighter(double tone, double contrast);
double darker(double tone, double contrast);

}  // namespace torvale
