#include "kit/pages/bar_button.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace torvale {
namespace {

Point place_of(const Box& button) {  // in the window
    return button.children[0]->origin();
}

const PageMotion& motion_of(const Box& button) {
    return *Box::nearest<PageMotion>(&button);
}

double presence(const Box& button) {
    return motion_of(button).in * (1 - motion_of(button).covered);
}

// Those of all pages in the same place, the uppermost one last.
std::vector<Box*> all_here(const Box& button, const std::vector<Box*>& boxes) {
    std::vector<Box*> here;
    std::ranges::copy_if(boxes, std::back_inserter(here), [&](const Box* other) {
        if (!other->view->same(*button.view)) return false;
        const Point off = place_of(*other) - place_of(button);
        return std::abs(off.x) < 0.5 && std::abs(off.y) < 0.5;
    });
    return here;
}

}  // namespace

Size BarItem::layout(Box& box, Size offered) const {
    const Size own = box.children[0]->layout(offered);
    box.children[0]->at.x = -above<PageMotion>().x;
    return own;
}

void BarItem::paint(Box& box, Canvas& canvas) const {
    if (above<PageMotion>().rests()) {
        box.offer(Sharpness());
        return box.paint_children(canvas);
    }
    AbovePages& top = *above<AbovePages*>();
    if (!top.paints) return top.boxes.push_back(&box);
    const std::vector<Box*> here = all_here(box, top.boxes);
    if (here.back() != &box) return;  // that one paints them all

    const double there = presence(box);
    const bool is_alone = here.size() == 1;
    const bool stays = !is_alone && std::ranges::all_of(here, [&](const Box* one) {
        return one->view->name == name;
    });
    const double pulse = stays ? 0 : 0.1 * std::sin(std::numbers::pi * there);
    const Rect area = box.children[0]->area().moved(box.children[0]->at);
    canvas.save();
    canvas.zoom(area, is_alone ? 1.2 - 0.2 * there : 1 + pulse);
    const auto paint_down_from = [&](this auto& self, size_t i) -> void {
        Box& one = *here[i];
        one.offer(Sharpness{stays ? 1 : presence(one)});
        const double part = is_alone ? there : motion_of(one).in;
        canvas.filtered(area.grown(48), {.opacity = part}, [&](Canvas& own) {
            own.move(one.origin() - box.origin());
            one.paint_children(own);
            if (i > 0) self(i - 1);  // only now, so that it isn't seen through glass
        });
    };
    paint_down_from(here.size() - 1);
    canvas.restore();
}

View BarDeed::build() const {
    const Theme& t = theme();
    const auto glass = [enabled = bool(on_tap), color = t.primary](bool dark) {
        return enabled ? GlassStyle::tinted(dark, dark ? color.dark : color.light)
                       : GlassStyle::regular(dark);
    };
    const Label label{
        .text = name, .color = ink_of(on_tap, t.on_primary), .side = 14, .height = BarButton::size};
    return BarItem{name, afloat({.name = name,
                                 .on_tap = on_tap,
                                 .color = on_tap ? t.primary : t.text.fade(0.12),
                                 .radius = BarButton::size / 2,
                                 .ring_outside = true,
                                 .child = label},
                                glass)};
}

}  // namespace torvale
