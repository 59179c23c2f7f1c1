/*
 * Turns a scheme into the colours of a theme, most with a light and a dark side of their own, and
 * shifts the dark sides of such a theme for raised panels.
 */
#include "kit/theme/themes.h"

#include "kit/color/hct.h"

namespace torvale {

namespace {

uint32_t with_tone(uint32_t rgb, double tone) {
    const Hct color(rgb);
    return Hct(color.hue, color.chroma, tone).rgb;
}

}  // namespace

Theme themed(const Scheme& s) {
    Theme t;
    t.page = {s.container.light, s.surface.dark};
    t.card = {s.surface_bright.light, s.container.dark};
    t.header = {s.container_highest.light, s.container_low.dark};
    t.pop = {s.surface_bright.light, s.container_high.dark};
    t.lens = {s.container.light, s.container_highest.dark};
    t.lens_on_glass = {with_tone(s.secondary.light, 90), with_tone(s.secondary.dark, 4)};
    t.text = s.on_surface;
    t.soft = s.on_surface_variant;
    t.outline = s.outline;
    t.line = s.on_surface.fade(0.14);
    t.selected = s.primary_container;
    t.track = s.container_highest;
    t.mark = s.error;
    t.primary = s.primary;
    t.on_primary = s.on_primary;
    t.accent = s.primary;
    t.success = s.success.color;
    t.warning = s.warning.color;
    t.calm = s.error_container;
    t.on_calm = s.on_error_container;
    return t;
}

Theme raised(Theme t) {
    // Each line takes the next colour before that one is replaced; in the reverse order all four
    // would end as the same lens colour.
    t.page.dark = t.card.dark;
    t.card.dark = t.pop.dark;
    t.pop.dark = t.lens.dark;
    // No other colour follows the lens here, so its step comes from a little of the text colour.
    t.lens.dark = t.lens.mix(t.text, 0.06).dark;
    return t;
}

}  // namespace torvale
