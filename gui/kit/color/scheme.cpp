/*
 * Derives all colours of the interface from one seed. Seed turns it into palettes of hue and
 * chroma, Tones picks a tone per role for the light and the dark side so that text stays readable,
 * and seeded_scheme() joins the two; the faithful styles take the primary fill from accent()
 * instead. branded(), elevated() and pure_black() rework a finished scheme that they receive as a
 * copy, the last two on its dark side only.
 */
#include "kit/color/scheme.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "kit/color/hct.h"

namespace torvale {
namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kBlack = 0;

// The chroma is a wish: at() returns something less colourful where a screen has no such colour at
// that tone.
struct Palette {  // all tones of a hue
    double hue = 0, chroma = 0;

    Palette() = default;
    Palette(double hue, double chroma) : hue(hue), chroma(chroma) {}
    // Converts without being asked, so an Hct can be assigned to a palette; its tone is dropped.
    Palette(const Hct& color) : hue(color.hue), chroma(color.chroma) {}

    uint32_t at(double tone) const { return Hct(hue, chroma, tone).rgb; }
    Color at(double light, double dark) const { return {at(light), at(dark)}; }
    Palette at_most(double most) const { return {hue, std::min(chroma, most)}; }
};

const Palette& green() {
    static const Palette palette = Hct(0x4CAF50);
    return palette;
}

const Palette& orange() {
    static const Palette palette = Hct(0xFF9800);
    return palette;
}

double turn(double hue, double by) {
    // Adding 360 keeps the result from going negative: 30 turned by -60 gives 330.
    return std::fmod(hue + by + 360, 360);
}

// A colour that goes with the source: one of six steps around the wheel, all of which change the
// warmth equally.
Hct analogue(const Hct& source) {
    std::vector<Hct> wheel;
    // The wheel holds one colour per degree, all with the chroma and tone of the source, as far as
    // a screen has them.
    for (int hue = 0; hue < 360; ++hue)
        wheel.emplace_back(hue, source.chroma, source.tone);
    // Counts steps from the source's own hue and wraps around, so a hue that rounds to 360 starts
    // at 0.
    const auto at = [&](long step) { return wheel[size_t(std::lround(source.hue) + step) % 360]; };
    // The 0 in front lines the indices up: change[step] is the way from step - 1 to step.
    std::vector<double> change{0};
    for (long step = 1; step < 360; ++step)
        change.push_back(std::abs(warmth(at(step).rgb) - warmth(at(step - 1).rgb)));
    double whole = 0, walked = 0;
    for (const double part : change)
        whole += part;
    // Stops at the first step by which a sixth of all change has been walked. If nothing changes,
    // as with black, `whole` is 0 and the first step is returned.
    for (long step = 1; step < 360; ++step)
        if ((walked += change[size_t(step)]) >= whole / 6) return at(step);
    return at(0);
}

Hct without_bile(const Hct& color) {  // few like a dark yellowish green
    const long hue = std::lround(color.hue);
    const bool bile =
        hue >= 90 && hue <= 111 && std::lround(color.chroma) > 16 && std::lround(color.tone) < 65;
    // Only the tone is raised, to 70; hue and chroma are asked for as they were.
    return bile ? Hct(color.hue, color.chroma, 70) : color;
}

struct Seed {
    Hct source;
    SchemeStyle style;
    Palette primary, secondary, tertiary, neutral, neutral_variant;
    // Doesn't depend on the seed, so errors look alike in whatever scheme. Badges also use this
    // hue to keep away from it.
    Palette error{25, 84};

    bool plain() const { return style == SchemeStyle::monochrome; }
    bool faithful() const { return style == SchemeStyle::vivid || style == SchemeStyle::tinted; }

    Seed(uint32_t rgb, SchemeStyle style) : source(rgb), style(style) {
        const double hue = source.hue, chroma = source.chroma;
        if (plain()) {
            // The hue is kept, but with no chroma every tone of it is a grey.
            primary = secondary = tertiary = neutral = neutral_variant = {hue, 0};
        } else if (faithful()) {
            primary = source;
            // Loses 32 of the chroma but at most half: 80 becomes 48, and 40 becomes 20 rather
            // than 8.
            secondary = {hue, std::max(chroma - 32, chroma / 2)};
            tertiary = without_bile(analogue(source));
            neutral = {hue, chroma / 8};
            neutral_variant = {hue, chroma / 8 + 4};
        } else {
            // From here on the seed gives nothing but its hue; the chromas are fixed.
            primary = {hue, 36};
            secondary = {hue, 16};
            tertiary = {turn(hue, 60), 24};
            neutral = {hue, 6};
            neutral_variant = {hue, 8};
        }
    }
};

// The tone nearest to the wanted one, going lighter or darker, that can be as colourful.
double most_colourful_tone(const Palette& palette, double tone, double step) {
    Hct closest(palette.hue, palette.chroma, tone);
    // Walks on while the chroma is short of the palette's, and stops when it comes within 0.4 or
    // starts to fall. If the first tone is colourful enough, it is returned unchanged.
    for (double peak = closest.chroma; closest.chroma < palette.chroma;) {
        tone += step;
        const Hct next(palette.hue, palette.chroma, tone);
        if (peak > next.chroma || std::abs(next.chroma - palette.chroma) < 0.4) break;
        if (std::abs(next.chroma - palette.chroma) < std::abs(closest.chroma - palette.chroma))
            closest = next;
        peak = std::max(peak, next.chroma);
    }
    return tone;
}

// Tries a lighter and a darker tone and prefers dark on backgrounds from 60 up, light below. If
// the preferred one misses the contrast, the better of the two wins. On tone 50 white reaches just
// 4.48, so for 4.5 the answer is a dark tone of about 1.4.
double readable_tone(double on, double wanted) {
    const double light = lighter(on, wanted), dark = darker(on, wanted);
    const double light_contrast = contrast(light, on), dark_contrast = contrast(dark, on);
    if (std::lround(on) >= 60)
        return dark_contrast >= wanted || dark_contrast >= light_contrast ? dark : light;
    // When both miss by nearly the same, light is taken, even if dark is a trifle better.
    const bool both_miss = light_contrast < wanted && dark_contrast < wanted &&
                           std::abs(light_contrast - dark_contrast) < 0.1;
    return light_contrast >= wanted || light_contrast >= dark_contrast || both_miss ? light : dark;
}

// Keeps a tone that is good enough. The replacement may still miss `wanted` where neither black
// nor white reaches it: on tone 40, white gives about 6.5 of the 7 asked for.
double readable(double tone, double on, double wanted) {
    return contrast(on, tone) < wanted ? readable_tone(on, wanted) : tone;
}

// The tones of each role on one side. They keep their contrasts whatever the seed.
struct Tones {
    double primary, on_primary, primary_fixed;
    double secondary, secondary_container, on_secondary_container;
    double tertiary, tertiary_container, on_tertiary_container;
    double error, on_error, error_container, on_error_container;
    double on_surface, on_surface_variant, outline;
    double inverse_surface, on_inverse_surface, inverse_primary;

    Tones(const Seed& seed, bool dark) {
        const auto either = [&](double on_dark, double on_light) {
            return dark ? on_dark : on_light;
        };
        const bool plain = seed.plain(), faithful = seed.faithful();
        const double highest = either(24, 87);  // the surface that stands out most

        // An accent is at least ten tones away from its container, which is nearer to the surface.
        // Both keep out of the middle, where neither black nor white can be read well.
        const auto pair = [&](double container, double accent) {
            // Accents are lighter than their container on the dark side and darker on the light
            // side; `way` lets the same comparisons serve both.
            const double way = either(1, -1);
            accent = readable(accent, highest, 4.5);
            // The accent moves first. Light side, container 45 and accent 40: they are 5 apart, so
            // the accent goes to 35.
            if ((accent - container) * way < 10)
                accent = std::clamp(container + 10 * way, 0., 100.);
            // Still too close if the accent ran into black or white, so now the container gives
            // way.
            if ((accent - container) * way < 10)
                container = std::clamp(accent - 10 * way, 0., 100.);
            const auto middle = [](double tone) { return tone >= 50 && tone < 60; };
            if (middle(container)) {
                // Both leave on the same side. Light, container 55 and accent 40: the container
                // goes to 49, and the accent to 39 to keep the ten tones.
                container = either(60, 49);
                accent = dark ? std::max(accent, 70.0) : std::min(accent, 39.0);
            } else if (middle(accent)) {
                accent = either(60, 49);
            }
            return std::pair(container, accent);
        };
        const auto on = [&](double ideal_container, double container, double on_dark,
                            double on_light) {
            // Starts from the container as it was wanted, then checks against the one that pair()
            // settled on, which may have moved.
            const double ideal =
                faithful ? readable_tone(ideal_container, 4.5) : either(on_dark, on_light);
            return readable(ideal, container, 4.5);
        };

        const double first = faithful ? seed.source.tone : plain ? either(85, 25) : either(30, 90);
        // Only the accent is used; the primary container has fixed tones in seeded_scheme().
        primary = pair(first, plain ? either(100, 0) : either(80, 40)).second;
        on_primary = readable(plain ? either(10, 90) : either(20, 100), primary, 7);
        primary_fixed = plain ? 40 : 90;
        // The inverse surface is light in the dark scheme and dark in the light one, so the ink
        // tones are swapped too.
        inverse_surface = either(90, 20);
        on_inverse_surface = readable(either(20, 95), inverse_surface, 7);
        inverse_primary = readable(either(40, 80), inverse_surface, 4.5);

        // The faithful styles walk from the usual tone towards the middle until the secondary
        // colour can show its chroma.
        const double second =
            faithful ? most_colourful_tone(seed.secondary, either(30, 90), either(1, -1))
            : plain  ? either(30, 85)
                     : either(30, 90);
        std::tie(secondary_container, secondary) = pair(second, either(80, 40));
        on_secondary_container = on(second, secondary_container, 90, plain ? 10 : 30);

        // Takes the tone of the seed, unless without_bile() lifts it to 70.
        const double third =
            faithful
                ? without_bile({seed.tertiary.hue, seed.tertiary.chroma, seed.source.tone}).tone
            : plain ? either(60, 49)
                    : either(30, 90);
        std::tie(tertiary_container, tertiary) =
            pair(third, plain ? either(90, 25) : either(80, 40));
        on_tertiary_container = on(third, tertiary_container, plain ? 0 : 90, plain ? 100 : 30);

        std::tie(error_container, error) = pair(either(30, 90), either(80, 40));
        on_error = readable(either(20, 100), error, 7);
        on_error_container = readable(either(90, plain ? 10 : 30), error_container, 4.5);

        // The inks are measured against the surface that stands out most. Dark needs no check: 97
        // on 24 has a contrast of more than 10.
        on_surface = dark ? 97 : readable(10, highest, 7);
        on_surface_variant = readable(either(80, 30), highest, 4.5);
        outline = readable(either(60, 50), highest, 3);
    }
};

struct Side {  // a fill and its ink, on one side
    uint32_t color, ink;
};

Fill join(Side light, Side dark) {
    return {{light.color, dark.color}, {light.ink, dark.ink}};
}

// The colour itself where text can be read on it, else the nearest tone that allows it.
Fill accent(uint32_t rgb) {
    const Hct color(rgb);
    // clamp returns a tone within its bounds unchanged, so comparing exactly works, and the given
    // colour passes through without a round trip.
    const auto at = [&](double tone) -> Side {
        return {tone == color.tone ? rgb : Hct(color.hue, color.chroma, tone).rgb,
                tone <= 60 ? kWhite : Palette(color).at(10)};
    };
    // Tone 45 stays 45 on the light side and becomes 50 on the dark one, both with white ink. Tone
    // 70 becomes 60 with white ink and 73 with dark ink.
    return join(at(std::clamp(color.tone, 35.0, 60.0)), at(std::clamp(color.tone + 3, 50.0, 75.0)));
}

std::array<Fill, 4> plain_badges(const Seed& seed) {
    // The seed's tone moves all four greys together, by 2 at most: a seed of tone 60 shifts them
    // by 1, one of tone 80 by 2.
    const double shift = std::clamp((seed.source.tone - 50) / 10, -2.0, 2.0);
    const auto shade = [&](double light, double dark) -> Fill {
        const Palette grey{seed.source.hue, 6};
        return {grey.at(light + shift, dark + shift), {kWhite, kBlack}};
    };
    return {shade(12, 95), shade(29, 82), shade(45, 69), shade(58, 56)};
}

// Four hues around the accent, none of which could be taken for an error.
std::array<Fill, 4> badges_around(const Seed& seed, const Fill& accent) {
    // Called once per side, with that side's accent and ink.
    const auto side = [&](uint32_t rgb, uint32_t ink) -> std::array<Side, 4> {
        const Hct color(rgb);
        // Even a seed that is nearly grey gets badges that can be told apart by their hue.
        const double chroma = std::clamp(color.chroma, 32.0, 100.0);
        const auto fill = [&](double hue, double chroma, double tone) -> Side {
            const double ink_tone = seed.faithful() ? 10 : 20;
            return {Hct(hue, chroma, tone).rgb,
                    ink == kWhite ? kWhite : Hct(hue, chroma, ink_tone).rgb};
        };
        const auto turned = [&](double by) {
            const double hue = turn(seed.source.hue, by), error = seed.error.hue;
            // The distance around the circle, so that 350 and 25 count as 35 apart.
            const double apart = std::abs(std::remainder(hue - error, 360));
            // A hue too close to the error's is put 45 degrees beside it, in the direction of the
            // turn. Seed hue 100 turned by -60 gives 40, which is 15 from 25, so it becomes 340.
            return fill(apart < 35 ? turn(error, std::copysign(45, by)) : hue, chroma, color.tone);
        };
        // Beside an accent with little colour the muted last badge would look the same, so its
        // tone moves by 14, away from that of the ink.
        const double calm = color.chroma >= 24 ? 0 : ink == kWhite ? -14 : 14;
        return {Side{rgb, ink}, turned(108), turned(-60),
                fill(seed.source.hue, std::min(chroma / 4, 12.0), color.tone + calm)};
    };
    const auto light = side(accent.color.light, accent.ink.light);
    const auto dark = side(accent.color.dark, accent.ink.dark);
    std::array<Fill, 4> badges;
    for (size_t i = 0; i < badges.size(); ++i)
        badges[i] = join(light[i], dark[i]);
    return badges;
}

// The fill is held to a chroma of 16, while the ink keeps the palette's full chroma. Light and
// dark side swap the tones 90 and 30.
Fill container_of(const Palette& palette) {
    return {palette.at_most(16).at(90, 30), palette.at(30, 90)};
}

}  // namespace

Scheme seeded_scheme(uint32_t rgb, SchemeStyle style) {
    const Seed seed(rgb, style);
    const Tones light(seed, false), dark(seed, true);
    // The pointer to a member picks the same role from the light and the dark tones, so the two
    // sides can't get mixed up.
    const auto role = [&](const Palette& palette, double Tones::* tone) {
        return palette.at(light.*tone, dark.*tone);
    };
    // The tinted style ignores `most` and takes a sixth of the seed's chroma, up to 10: a seed of
    // 48 gives surfaces of 8.
    const auto faint = [&](const Palette& palette, double most) {
        return style == SchemeStyle::tinted
                   ? Palette(palette.hue, std::min(seed.source.chroma / 6, 10.0))
                   : palette.at_most(most);
    };
    const Palette surface = faint(seed.neutral, 3), bright = faint(seed.neutral, 1.5);
    // The faithful styles show the seed's own colour where its tone allows, so the primary tones
    // in Tones go unused for this fill.
    const Fill primary = seed.faithful() ? accent(rgb)
                                         : Fill{role(seed.primary, &Tones::primary),
                                                role(seed.primary, &Tones::on_primary)};
    const Palette container = seed.primary.at_most(48);
    const Color error = role(seed.error, &Tones::error);
    const Color on_error = role(seed.error, &Tones::on_error);
    // Pairs are light first, then dark. From the lowest container to the highest, tones fall from
    // 100 to 90 on the light side and rise from 4 to 27 on the dark one.
    return {
        .primary = primary.color,
        .on_primary = primary.ink,
        .primary_container = container.at(90, 30),
        .on_primary_container = container.at(30, 90),
        .primary_fixed = role(seed.primary, &Tones::primary_fixed),
        .secondary = role(seed.secondary, &Tones::secondary),
        .secondary_container = role(seed.secondary, &Tones::secondary_container),
        .on_secondary_container = role(seed.secondary, &Tones::on_secondary_container),
        .tertiary = role(seed.tertiary, &Tones::tertiary),
        .tertiary_container = role(seed.tertiary, &Tones::tertiary_container),
        .on_tertiary_container = role(seed.tertiary, &Tones::on_tertiary_container),
        .error = error,
        .on_error = on_error,
        .error_container = role(seed.error, &Tones::error_container),
        .on_error_container = role(seed.error, &Tones::on_error_container),
        .surface = {bright.at(98), surface.at(6)},
        .on_surface = role(seed.neutral, &Tones::on_surface),
        .surface_bright = {bright.at(98), surface.at(24)},
        .container_lowest = surface.at(100, 4),
        .container_low = surface.at(96, 10),
        .container = surface.at(94, 15),
        .container_high = surface.at(92, 21),
        .container_highest = surface.at(90, 27),
        .on_surface_variant = role(seed.neutral_variant, &Tones::on_surface_variant),
        .outline = role(seed.neutral_variant, &Tones::outline),
        .outline_variant = faint(seed.neutral_variant, 4).at(80, 30),
        .shadow = {kBlack},
        .scrim = {kBlack},
        .inverse_surface = role(seed.neutral, &Tones::inverse_surface),
        .on_inverse_surface = role(seed.neutral, &Tones::on_inverse_surface),
        .inverse_primary = role(seed.primary, &Tones::inverse_primary),
        .success =
            seed.faithful() ? accent(0x34C759) : Fill{green().at(40, 80), green().at(100, 20)},
        .warning =
            seed.faithful() ? accent(0xFF8D28) : Fill{orange().at(40, 80), orange().at(100, 20)},
        .failure = seed.faithful() ? accent(0xFF383C) : Fill{error, on_error},
        .badges = seed.plain() ? plain_badges(seed) : badges_around(seed, primary),
    };
}

// Roles that are not set here, such as secondary, tertiary and the badges, keep what the seed gave
// them.
Scheme branded(Scheme scheme) {
    scheme.primary = {0xCE2026};
    scheme.on_primary = {kWhite};
    scheme.primary_container = scheme.error_container = {0xFEF2F2, 0x40090B};
    scheme.on_primary_container = scheme.on_error_container = {0x8F181C, 0xF47C80};
    scheme.inverse_primary = {0xF47C80, 0xCE2026};
    scheme.surface = {kWhite, 0x0F1117};
    scheme.surface_bright = {kWhite, 0x212531};
    scheme.container_lowest = {kWhite, 0x0B0D12};
    scheme.container_low = {0xFAFAF9, 0x13151C};
    scheme.container = {0xF5F5F4, 0x181B24};
    scheme.container_high = {0xEFEEED, 0x212531};
    scheme.container_highest = scheme.outline_variant = {0xE7E5E4, 0x2A2E3A};
    scheme.on_surface = scheme.inverse_surface = {0x1C1917, 0xF1F5F9};
    scheme.on_surface_variant = {0x6B6560, 0x9AA3B2};
    scheme.outline = {0xD6D3D1, 0x3A4050};
    scheme.error = {0xAD181E, 0xF47C80};
    scheme.on_error = {kWhite, 0x1C1917};
    scheme.on_inverse_surface = {0xF5F5F4, 0x0F1117};
    const Color ink{kWhite, 0x0F1117};
    scheme.success = {{0x15803D, 0x4ADE80}, ink};
    scheme.warning = {{0xB45309, 0xFBBF24}, ink};
    scheme.failure = {{0xAD181E, 0xF47C80}, ink};
    return scheme;
}

Scheme elevated(Scheme scheme) {
    const auto tone = [](Color color) { return Hct(color.dark).tone; };
    const auto lift = [](Color& color, double by) { color.dark = shift_tone(color.dark, by); };
    // Both steps are measured before anything moves, since the lines below overwrite the tones
    // they depend on.
    const double step = tone(scheme.container) - tone(scheme.surface);
    const double last = tone(scheme.container_highest) - tone(scheme.container_high);
    // Each takes the value of the next higher one, so the order counts: from the top down, the
    // highest would end up in all of them.
    scheme.surface.dark = scheme.container.dark;
    scheme.container.dark = scheme.container_high.dark;
    scheme.container_high.dark = scheme.container_highest.dark;
    // Nothing lies above the highest container, so it repeats the last step instead.
    lift(scheme.container_highest, last);
    for (Color* color : {&scheme.surface_bright, &scheme.container_lowest, &scheme.container_low})
        lift(*color, step);
    return scheme;
}

Scheme pure_black(Scheme scheme) {
    // Has to be read before the surface turns black, or the step would be 0 and the others would
    // stay where they are.
    const double step = Hct(scheme.surface.dark).tone;
    // The lowest container joins the surface, as nothing can be darker than black.
    scheme.surface.dark = scheme.container_lowest.dark = kBlack;
    for (Color* color : {&scheme.container_low, &scheme.container, &scheme.container_high,
                         &scheme.container_highest, &scheme.surface_bright})
        color->dark = shift_tone(color->dark, -step);
    return scheme;
}

Fill success_container() {
    // Worked out on the first call and kept, which is possible because it doesn't depend on a
    // seed.
    static const Fill fill = container_of(green());
    return fill;
}

Fill warning_container() {
    static const Fill fill = container_of(orange());
    return fill;
}

}  // namespace torvale
