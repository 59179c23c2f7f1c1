/*
 * Checks the colour arithmetic and the schemes built on it. The Hct tests go from a screen colour
 * to hue, chroma and tone and back, and beyond what a screen can show. The scheme tests measure
 * contrasts on the finished colours, pin exact results for one seed, and check that the raised and
 * black variants keep their steps.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "kit/color/hct.h"
#include "kit/color/scheme.h"

namespace torvale {
namespace {

// White isn't quite without chroma, because the room adapts to its light only in part.
TEST(Hct, SeesColoursAsTheEyeDoes) {
    const struct {
        uint32_t rgb;
        double hue, chroma, tone;
    } known[] = {{0xFF0000, 27.408, 113.358, 53.241},
                 {0x00FF00, 142.140, 108.410, 87.735},
                 {0x0000FF, 282.788, 87.231, 32.297},
                 {0xFFFFFF, 209.492, 2.869, 100}};
    for (const auto& [rgb, hue, chroma, tone] : known) {
        const Hct color(rgb);
        EXPECT_NEAR(color.hue, hue, 0.01) << std::hex << rgb;
        EXPECT_NEAR(color.chroma, chroma, 0.01) << std::hex << rgb;
        EXPECT_NEAR(color.tone, tone, 0.01) << std::hex << rgb;
    }
}

// Steps of 15 include both 0 and 255, which makes 18 values per channel and 5832 colours. Each
// must come back bit for bit.
TEST(Hct, FindsEachColourOfAScreenAgain) {
    for (uint32_t red = 0; red < 256; red += 15)
        for (uint32_t green = 0; green < 256; green += 15)
            for (uint32_t blue = 0; blue < 256; blue += 15) {
                const Hct color(red << 16 | green << 8 | blue);
                EXPECT_EQ(Hct(color.hue, color.chroma, color.tone).rgb, color.rgb);
            }
}

TEST(Hct, KeepsHueAndToneWhereNoScreenIsAsColourful) {
    for (double hue = 0; hue < 360; hue += 15)
        for (const double tone : {20., 50., 80.}) {
            const Hct color(hue, 200, tone);
            // Compared around the circle: 359 and 1 are 2 degrees apart, not 358.
            EXPECT_NEAR(std::remainder(color.hue - hue, 360), 0, 4);
            EXPECT_NEAR(color.tone, tone, 0.5);
            EXPECT_GT(color.chroma, Hct(hue, color.chroma - 5, tone).chroma);
        }
    // At the two ends of the scale hue and chroma no longer count.
    EXPECT_EQ(Hct(120, 50, 0).rgb, 0u);
    EXPECT_EQ(Hct(120, 50, 100).rgb, 0xFFFFFFu);
}

TEST(Contrast, FindsTheToneThatHasIt) {
    EXPECT_DOUBLE_EQ(contrast(0, 100), 21);
    EXPECT_GE(contrast(lighter(30, 4.5), 30), 4.5);
    EXPECT_GE(contrast(darker(90, 4.5), 90), 4.5);
    EXPECT_EQ(lighter(95, 4.5), 100);
    EXPECT_EQ(darker(5, 4.5), 0);
}

// Measures the rounded screen colours, so it includes what rounding costs against the tones asked
// for.
double contrast_of(uint32_t one, uint32_t other) {
    return contrast(Hct(one).tone, Hct(other).tone);
}

TEST(Scheme, IsReadableWhateverTheSeed) {
    for (const SchemeStyle style :
         {SchemeStyle::vivid, SchemeStyle::tinted, SchemeStyle::soft, SchemeStyle::monochrome})
        for (const uint32_t seed : {0xCE2026, 0x6750A4, 0xFFEB3B, 0x00FF00, 0x000000, 0xFFFFFF}) {
            const Scheme s = seeded_scheme(seed, style);
            // The limits leave room for rounding, such as 4.4 where 4.5 was asked for. Primary
            // needs just 3, because accent() puts white on tones up to 60, and that gives 105 /
            // 33.1, about 3.17.
            const struct {
                Color ink, on;
                double least;
            } pairs[] = {{s.on_surface, s.surface, 7},
                         {s.on_surface_variant, s.container_highest, 4.4},
                         {s.on_primary, s.primary, 3},
                         {s.on_primary_container, s.primary_container, 4.4},
                         {s.on_secondary_container, s.secondary_container, 4.4},
                         {s.on_tertiary_container, s.tertiary_container, 4.4},
                         {s.on_error, s.error, 4.4},
                         {s.on_error_container, s.error_container, 4.4},
                         {s.on_inverse_surface, s.inverse_surface, 6.9}};
            for (const auto& [ink, on, least] : pairs) {
                EXPECT_GE(contrast_of(ink.light, on.light), least) << std::hex << seed;
                EXPECT_GE(contrast_of(ink.dark, on.dark), least) << std::hex << seed;
            }
        }
}

TEST(Scheme, KeepsTheSeedWhereItCan) {
    // Tone 45 lies within the 35 to 60 that accent() allows on the light side and stays as it is.
    // Tone 80 is cut to 60 there, and 80 + 3 to 75 on the dark side.
    const Hct seed(200, 40, 45), pale(200, 20, 80);
    EXPECT_EQ(seeded_scheme(seed.rgb).primary.light, seed.rgb);
    EXPECT_EQ(seeded_scheme(seed.rgb).on_primary.light, 0xFFFFFFu);
    EXPECT_NEAR(Hct(seeded_scheme(pale.rgb).primary.light).tone, 60, 0.3);
    EXPECT_NEAR(Hct(seeded_scheme(pale.rgb).primary.dark).tone, 75, 0.3);
}

// What the program shows when it can't start: red, and all else follows from it.
TEST(Scheme, GrowsFromOneRed) {
    const Scheme scheme = seeded_scheme(0xCE2026);
    EXPECT_EQ(scheme.container.light, 0xF6EBEAu);
    EXPECT_EQ(scheme.surface_bright.light, 0xFFF8F7u);
    EXPECT_EQ(scheme.on_surface.light, 0x281716u);
    EXPECT_EQ(scheme.on_surface_variant.light, 0x5C403Du);
    EXPECT_EQ(scheme.error.light, 0xBA1A1Au);
    EXPECT_EQ(scheme.error_container.light, 0xFFDAD6u);
    EXPECT_EQ(success_container(), (Fill{{0xD5E8CF, 0x3B4B38}, {0x005313, 0x94F990}}));
    EXPECT_EQ(warning_container(), (Fill{{0xFFDCBE, 0x59422C}, {0x693C00, 0xFFDCBE}}));
}

TEST(Scheme, KeepsItsStepsWhenRaisedOrBlackened) {
    const Scheme scheme = branded(seeded_scheme(0xCE2026)), raised = elevated(scheme),
                 black = pure_black(scheme);
    const auto tone = [](Color color) { return Hct(color.dark).tone; };
    EXPECT_EQ(raised.surface, Color(scheme.surface.light, scheme.container.dark));
    EXPECT_EQ(raised.container_high.dark, scheme.container_highest.dark);
    // The old highest container now serves as the high one, so the highest must have moved up to
    // stay apart.
    EXPECT_GT(tone(raised.container_highest), tone(raised.container_high));
    EXPECT_EQ(black.surface.dark, 0u);
    // Both sink by the surface's old tone, so their distance stays, give or take the rounding to a
    // screen colour.
    EXPECT_NEAR(tone(black.container_high) - tone(black.container),
                tone(scheme.container_high) - tone(scheme.container), 0.5);
}

}  // namespace
}  // namespace torvale
