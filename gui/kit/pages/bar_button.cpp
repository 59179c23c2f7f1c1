#include "kit/pages/bar_button.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace torvale {
namespace {

Rect place_of(const Box& box) {
    return box.children[0]->area().moved(box.children[0]->origin());
}

// The button of another page in the same place.
const Box* partner_of(const Box& box, const std::vector<Box*>& boxes) {
    const Rect place = place_of(box);
    const auto it = std::ranges::find_if(boxes, [&](const Box* other) {
        if (other == &box || !other->view->same(*box.view)) return false;
        const Rect there = place_of(*other);
        return std::abs(there.x - place.x) < 0.5 && std::abs(there.y - place.y) < 0.5;
    });
    return it == boxes.end() ? nullptr : *it;
}

}  // namespace

Size BarButton::layout(Box& box, Size offered) const {
    const Size own = box.children[0]->layout(offered);
    box.children[0]->at.x = -above<PageMotion>().x;
    return own;
}

void BarButton::paint(Box& box, Canvas& canvas) const {
    const PageMotion& page = above<PageMotion>();
    if (page.rests()) {
        box.offer(Sharpness());
        return box.paint_children(canvas);
    }
    AbovePages& top = *above<AbovePages*>();
    if (!top.paints) return top.boxes.push_back(&box);

    const double there = page.in * (1 - page.covered);
    const Box* partner = partner_of(box, top.boxes);
    const bool stays = partner && partner->view->name == name;
    const double zoom = stays     ? 1
                        : partner ? 1 + 0.1 * std::sin(std::numbers::pi * there)
                                  : 1.2 - 0.2 * there;
    // Opaque buttons melt on top of each other.
    const bool is_below = partner && page.covered > 0 && !above<GlassRoom>().on;
    box.offer(Sharpness{stays ? 1 : there});
    const Rect area = box.children[0]->area().moved(box.children[0]->at);
    canvas.save();
    canvas.zoom(area, zoom);
    canvas.filtered(area.grown(48), {.opacity = is_below ? page.in : there},
                    [&](Canvas& canvas) { box.paint_children(canvas); });
    canvas.restore();
}

}  // namespace torvale
