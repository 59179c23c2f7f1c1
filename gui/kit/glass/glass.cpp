/*
 * Paints a pane of glass in two stages, each kept as long as it holds. First the blurred pictures
 * of what lies behind are taken from the canvas, along with their brightness; then the glass
 * program draws the shape from them into `picture_`. A frame in which neither the background nor
 * the shape, style, glow or place has changed only puts that picture on the canvas again, with its
 * shadow.
 */
#include "kit/glass/glass.h"

#include <algorithm>
#include <cmath>

namespace torvale {
namespace {

// Mean brightness from 0 for black to 1 for white. The weights add up to 10000, which is divided
// out at the end so that the sum stays in whole numbers.
double light_of(Pixels pixels) {
    uint64_t sum = 0;
    const int count = pixels.width * pixels.height;
    for (int i = 0; i < count; ++i) {
        const uint32_t pixel = pixels.first[i];
        sum += (pixel >> 16 & 255) * 2126 + (pixel >> 8 & 255) * 7152 + (pixel & 255) * 722;
    }
    return double(sum) / 10000 / 255 / count;
}

// Soft pictures need few pixels.
double detail_for(double blur, double scale) {
    // A blur of 8 at scale 2 gives a divisor of 8, so a scale of 0.25; a blur below 2 at that
    // scale keeps full detail.
    return scale / std::clamp(std::floor(blur * scale / 2), 1.0, 8.0);
}

}  // namespace

void Glass::look(const Canvas& canvas, Rect area, const GlassStyle& style) {
    behind_ = canvas.behind(area, detail_for(style.blur, canvas.scale), style.blur);
    haze_.drop();
    if (style.haze)
        haze_ = canvas.behind(area, detail_for(style.haze_blur, canvas.scale), style.haze_blur);
    light_ = light_of((haze_ ? haze_ : behind_).pixels());
    seen_ = area, blur_ = style.blur, haze_blur_ = style.haze_blur, dark_ = canvas.dark;
    // Without this, `paint` could keep glass drawn from the old background, as `Drawn` doesn't
    // hold the pictures.
    picture_.drop();
}

void Glass::paint(Box& box, Canvas& canvas, const Goo& shape, const GlassStyle& wanted,
                  GlassGlow glow) {
    GlassStyle style = wanted;
    if (!above<GlassRoom>().fine) {
        // One background in place of two: the haze's blur is taken over before the haze is
        // switched off.
        if (style.haze) style.blur = style.haze_blur;
        style.haze = style.dispersion = 0;
    }
    const Rect all = box.view->looks_at(box).moved(box.origin());
    const bool as_known = below_ == box.below && dark_ == canvas.dark && seen_ == all &&
                          blur_ == style.blur && haze_blur_ == style.haze_blur;
    if (!as_known) look(canvas, all, style);
    below_ = box.below;

    const Rect bounds = (shape.pill.empty() ? shape.pane : shape.pane.joined(shape.pill)).grown(2);
    const Rect place = canvas.on_pixels(bounds), there = canvas.in_window(place);
    const double zoom = place.width / there.width;
    // Where the pictures lie in the canvas's own coordinates, though they were taken in the
    // window's. If `place` is 200 wide and `there` 100, the zoom is 2, and a picture that begins
    // 64 left of the pane in the window begins 128 left of it here.
    const Rect from{place.x + (seen_.x - there.x) * zoom, place.y + (seen_.y - there.y) * zoom,
                    seen_.width * zoom, seen_.height * zoom};
    const Drawn now{shape, style, glow, place, from, canvas.scale / zoom};
    if (!picture_ || now != drawn_) {
        drawn_ = now;
        // Paints nothing, but gives the picture its size and pixels for the glass program to fill.
        picture_.record({place.width, place.height}, now.scale, [](Canvas&) {});
        glass_on_processor().draw({.shape = shape,
                                   .style = style,
                                   .glow = glow,
                                   .behind = {behind_.pixels(), from},
                                   .haze = {haze_.pixels(), from},
                                   .light = light_,
                                   .place = place},
                                  picture_.pixels());
    }
    canvas.stretched(picture_, place);
    if (const auto& [down, blur, alpha] = style.shadow; alpha > 0) {
        canvas.save();
        // The shadow is kept out of the shape, or it would darken the glass itself.
        canvas.clip(Path::box(bounds.grown(48), 0).without(shape.outline()));
        canvas.shadow(shape.pane, shape.radius, down, blur, {0, 0, alpha});
        canvas.restore();
    }
}

}  // namespace torvale
