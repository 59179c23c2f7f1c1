#include "kit/glass/style.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "kit/color/hct.h"

namespace torvale {
namespace {

// The user's own dark colour, a little brighter. Looked up, as it's asked for in each frame.
uint32_t dark_tint(double brighter = 7) {
    static std::map<std::pair<uint32_t, double>, uint32_t> known;
    if (known.size() > 16) known.clear();
    const uint32_t card = theme().card.dark;
    const auto [it, is_new] = known.try_emplace({card, brighter});
    if (is_new) it->second = shift_tone(card, brighter);
    return it->second;
}

uint32_t mix(uint32_t from, uint32_t to, double part) {
    return Color{from}.mix({to}, part).light;
}

}  // namespace

GlassRim GlassRim::scaled(double part) const {
    part = std::clamp(part, 0.0, 1.0);
    return {ends * part, shoulders * part, middle * part, shine * part};
}

GlassStyle GlassStyle::regular(bool dark) {
    GlassStyle style{.tint = dark ? Tint{dark_tint(), 0.62} : Tint{0xFDFDFD, 0.54},
                     .contrast = dark ? -0.4 : 0.4,
                     .saturation = dark ? 2.84 : 2.08,
                     .rim = 0.28,
                     .rim_width = 1.2,
                     .shade = 0.17,
                     .hairline = dark ? 0 : 0.25,
                     .hairline_side = 0.75};
    return style;
}

GlassStyle GlassStyle::tinted(bool dark, uint32_t color) {
    return {.tint = {color, 0.82},
            .saturation = 1.2,
            .rim = dark ? 0.14 : 0.2,
            .rim_width = 1.2,
            .shade = 0.17,
            .hairline = dark ? 0 : 0.34,
            .hairline_side = dark ? 0.73 : 0.5};
}

GlassStyle GlassStyle::pill(bool dark) {
    return {.tint = dark ? Tint{dark_tint(), 0.48} : Tint{0xF4F4F4, 0.576},
            .contrast = dark ? -0.4 : 0.4,
            .blur = 0,
            .haze = 0.72,
            .haze_blur = 15.6,
            .saturation = dark ? 1.925 : 2.1,
            .rim = dark ? 0.35 : 0.6,
            .hairline = dark ? 0 : 0.35};
}

GlassStyle GlassStyle::menu(bool dark) {
    return {.tint = dark ? Tint{dark_tint(), 0.63} : Tint{0xFFFFFF, 0.55},
            .contrast = dark ? -0.53 : 0,
            .blur = 12,
            .saturation = dark ? 1.75 : 2,
            .brightness = dark ? 1.8 : 1.1,
            .rim = 0,
            .edge = dark ? GlassRim{0.27, 0.1, 0.02, 0.22} : GlassRim{0.25, 0.15, 0.09, 0.16},
            .shadow = {8, 29, dark ? 0.177 : 0.118}};
}

GlassStyle GlassStyle::dialog(bool dark) {
    GlassStyle style = menu(dark);
    style.blur = 16;
    style.edge = dark ? GlassRim{0.75, 0.1, 0.03, 0.22} : GlassRim{0.35, 0.22, 0.12, 0.16};
    return style;
}

GlassStyle GlassStyle::banner(bool dark, std::optional<uint32_t> color) {
    GlassStyle style = regular(dark);
    style.tint = color  ? Tint{*color, 0.8}
                 : dark ? Tint{dark_tint(18), 0.42}
                        : Tint{0xF9F9F9, 0.525};
    style.contrast = 0, style.blur = 0;
    style.haze = 0.72, style.haze_blur = 15.6;
    style.saturation = dark ? 1.925 : 2.1;
    style.shadow = {2, 10, 0.04};
    return style;
}

GlassStyle GlassStyle::lens(bool dark) {
    return {.blur = 0,
            .refraction = -4.3,
            .bezel = 5.5,
            .saturation = 1,
            .brightness = dark ? 1.33 : 1,
            .rim = dark ? 0.3 : 0.6,
            .rim_width = 1.1,
            .end_shade = 0.045,
            .dispersion = 6.5,
            .hairline = 0.42,
            .shadow = {8, 5, dark ? 0.165 : 0.055}};
}

GlassStyle GlassStyle::lens_content(bool dark) {
    return {.blur = 0,
            .refraction = 14,
            .bezel = 11.2,
            .seamless = true,
            .saturation = 1,
            .brightness = dark ? 1.33 : 1,
            .rim = 0,
            .dispersion = 3.6};
}

GlassStyle GlassStyle::scaled(double part) const {
    part = std::clamp(part, 0.0, 1.0);
    GlassStyle style = *this;
    style.tint.alpha *= part;
    for (double* strength : {&style.contrast, &style.blur, &style.haze, &style.refraction,
                             &style.rim, &style.end_shade, &style.dispersion, &style.hairline})
        *strength *= part;
    if (style.hairline_side) *style.hairline_side *= part;
    style.saturation = std::lerp(1, saturation, part);
    style.brightness = std::lerp(1, brightness, part);
    style.edge = edge.scaled(part);
    style.shadow.alpha *= part;
    return style;
}

GlassStyle GlassStyle::mixed(const GlassStyle& to, double part) const {
    GlassStyle style = *this;
    style.tint = {mix(tint.color, to.tint.color, std::clamp(part, 0.0, 1.0)),
                  std::clamp(std::lerp(tint.alpha, to.tint.alpha, part), 0.0, 1.0)};
    for (const auto field :
         {&GlassStyle::contrast, &GlassStyle::blur, &GlassStyle::haze, &GlassStyle::haze_blur,
          &GlassStyle::refraction, &GlassStyle::bezel, &GlassStyle::saturation,
          &GlassStyle::brightness, &GlassStyle::rim, &GlassStyle::rim_width, &GlassStyle::shade,
          &GlassStyle::end_shade, &GlassStyle::dispersion, &GlassStyle::hairline})
        style.*field = std::lerp(this->*field, to.*field, part);
    style.hairline_side =
        std::lerp(hairline_side.value_or(hairline), to.hairline_side.value_or(to.hairline), part);
    style.edge = {std::lerp(edge.ends, to.edge.ends, part),
                  std::lerp(edge.shoulders, to.edge.shoulders, part),
                  std::lerp(edge.middle, to.edge.middle, part),
                  std::lerp(edge.shine, to.edge.shine, part)};
    style.shadow = to.shadow;
    style.shadow.alpha = std::lerp(shadow.alpha, to.shadow.alpha, part);
    return style;
}

}  // namespace torvale
