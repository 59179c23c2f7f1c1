/*
 * Works out the whole look from the program's settings and the desktop's. A value set for the
 * program wins, then the desktop's, then a built-in one where neither has any. The colors go from
 * a seed to a Scheme and from there to a Theme, and the same Scheme also fills the icons.
 */
#include "main/looks.h"

#include <algorithm>

#include "kit/theme/themes.h"

namespace torvale {
namespace {

SchemeStyle style_of(ColorStyle style) {
    switch (style) {
        case ColorStyle::Vivid:
            // Leaves the switch for the return below, which also serves a value outside the enum.
            break;
        case ColorStyle::Tinted:
            return SchemeStyle::tinted;
        case ColorStyle::Soft:
            return SchemeStyle::soft;
        case ColorStyle::Monochrome:
            return SchemeStyle::monochrome;
    }
    return SchemeStyle::vivid;
}

Scheme scheme_of(const ThemeSettings& settings, const Appearance& desktop) {
    const uint32_t seed = settings.primary_color.value_or(desktop.accent.value_or(kBrandRed));
    // The mask keeps the lower 24 bits: 0xFF112233 becomes 0x112233. Pure black is applied last,
    // to the finished scheme.
    const Scheme scheme = branded(seeded_scheme(seed & 0xFFFFFF, style_of(settings.color_style)));
    return settings.pure_black ? pure_black(scheme) : scheme;
}

Theme theme_of(const Scheme& scheme) {
    Theme theme = themed(scheme);
    // A default Theme, from which the dark variants of these two colors are taken in place of the
    // scheme's.
    const Theme own;
    theme.accent.dark = own.accent.dark;  // brighter where it's read on something dark
    theme.selected.dark = own.selected.dark;
    return theme;
}

}  // namespace

Looks looks_of(const ThemeSettings& settings, const Appearance& desktop) {
    // Either scale is limited below to 0.8 to 1.4, so a desktop set to 2.0 gives 1.4.
    const double text = settings.text_scale.enable ? settings.text_scale.scale : desktop.text_scale;
    const Scheme scheme = scheme_of(settings, desktop);
    return {.theme = theme_of(scheme),
            .text = {std::clamp(text, 0.8, 1.4)},
            .font = {find_font_family(settings.font_family.value_or(""))},
            .glass = {.on = settings.glass != GlassMode::None,
                      .fine = settings.glass == GlassMode::Ultra},
            .icons = {.filled = settings.filled_prefix_icons, .fills = scheme.badges}};
}

Theme see_through(Theme theme) {
    theme.header = theme.header.fade(0.8);
    return theme;
}

}  // namespace torvale
