#pragma once

#include <functional>
#include <numbers>

#include "kit/glass/program.h"
#include "toolkit/boxes/press.h"
#include "toolkit/view/ui.h"

namespace torvale {

// A pane of glass over what `looks_at` of its box tells. It's kept from frame to frame: as long as
// nothing behind it changes, that isn't looked at again.
class Glass {
  public:
    void paint(Box& box, Canvas& canvas, const Goo& shape, const GlassStyle& style,
               GlassGlow glow = {});

    // The same over what its own box has just painted, which is looked at each time.
    void paint_over(Box& box, Canvas& canvas, const Goo& shape, const GlassStyle& style) {
        below_ = 0;
        paint(box, canvas, shape, style);
    }

  private:
    void look(const Canvas& canvas, Rect area, const GlassStyle& style);

    Picture behind_, haze_;
    Rect seen_;  // in the window
    double light_ = 0, blur_ = 0, haze_blur_ = 0;
    unsigned below_ = 0;
    bool dark_ = false;

    struct Drawn {
        Goo shape;
        GlassStyle style;
        GlassGlow glow;
        Rect place, from;
        double scale = 0;
        bool operator==(const Drawn&) const = default;
    } drawn_;
    Picture picture_;
};

struct Sharpness {  // offered to panes of glass: how clearly one sees what lies on them
    double part = 1;
    bool operator==(const Sharpness&) const = default;
};

// What is in it lies on a pane of glass.
struct OnGlass {
    std::function<GlassStyle(bool dark)> style;
    double radius;
    View child;

    double bleed() const { return 48; }
    Rect looks_at(Box& box) const { return box.area().grown(64); }
    void paint(Box& box, Canvas& canvas) const {
        box.state<Glass>().paint(box, canvas, {box.area(), radius}, style(canvas.dark), glow(box));
        const double blur = above<GlassRoom>().fine ? 10 * (1 - above<Sharpness>().part) : 0;
        const auto draw = [&](Canvas& canvas) { box.paint_children(canvas); };
        if (blur > 0)
            canvas.filtered(box.area(), {.blur = blur}, draw);
        else
            draw(canvas);
    }

  private:
    static GlassGlow glow(Box& box) {  // of a button that is pressed; it spreads as it goes out
        const bool down = above<Touch>().down;
        const double part = box.animate("glow", down, Spring::lasting(down ? 0.12 : 0.36, 0));
        const double spread = down ? 1 : 1 + 3 * (1 - part);
        return {box.area().center(), box.size.height / std::numbers::sqrt2 * spread, 0.16 * part};
    }
};

}  // namespace torvale
