#include "kit/layers/tooltip.h"

#include <algorithm>
#include <utility>

#include "kit/layers/floats.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

struct Bubble {
    Point target;  // in the window: the middle of what it's about
    View child;

    Size layout(Box& box, Size offered) const {
        constexpr double away = 24, edge = 10;
        const Size own = box.children[0]->layout({offered.width - 2 * edge, fill});
        const Point at = target - box.origin();
        const double below = at.y + away, above = at.y - away - own.height;
        const bool goes_above = below + own.height > offered.height - edge && above >= edge;
        const double x = std::clamp(at.x - own.width / 2, edge,
                                    std::max(offered.width - own.width - edge, edge));
        const double y = goes_above ? above : std::min(below, offered.height - edge);
        box.children[0]->at = {box.ui.whole(x), box.ui.whole(y)};
        return offered;
    }
    void paint(Box& box, Canvas& canvas) const {
        const Rect area = box.children[0]->area().moved(box.children[0]->at);
        const double shown = presence(box, springs::lift);
        canvas.filtered(area, {.opacity = shown},
                        [&](Canvas& canvas) { box.paint_children(canvas); });
    }
};

struct Shown {  // as long as the pointer, and what it's about, are there
    Floats* floats;
    size_t key;
    Shown(Floats* floats, View bubble)
        : floats(floats), key(floats->show(std::move(bubble), false)) {}
    Shown(const Shown&) = delete;
    ~Shown() { floats->close(key); }
};

}  // namespace

void Tooltip::hover(Box& box, std::optional<Point> at) const {
    auto& shown = box.state<std::optional<Shown>>();
    Floats* floats = Box::nearest<Floating>(&box)->floats;
    if (!at || !floats || text.empty()) return shown.reset();
    if (shown) return;
    constexpr Color back{0x616161, 0xFFFFFF, 0.9}, ink{0xFFFFFF, 0};
    const View bubble = Frame{
        .left = 8,
        .top = 4,
        .right = 8,
        .bottom = 4,
        .color = back,
        .radius = 4,
        .child = Text{text, type::caption, ink, any_lines},
    };
    shown.emplace(floats,
                  Bubble{box.origin() + Point{box.size.width / 2, box.size.height / 2}, bubble});
}

}  // namespace torvale
