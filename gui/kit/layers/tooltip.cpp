#include "kit/layers/tooltip.h"

#include <algorithm>
#include <utility>

#include "kit/layers/floats.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

constexpr double kSeen = 1.5;  // after a long press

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
    Shown(Floats* floats, View bubble, Box* about)
        : floats(floats), key(floats->show(std::move(bubble), about)) {}
    Shown(const Shown&) = delete;
    ~Shown() { floats->close(key); }
    bool is_open() const { return floats->has(key); }
};

}  // namespace

void Tooltip::hover(Box& box, std::optional<Point> at) const {
    at ? show(box) : box.state<std::optional<Shown>>().reset();
}

Claim Tooltip::press_key(Box& box, const Input& input) const {
    const auto& shown = box.state<std::optional<Shown>>();
    if (input.text != "Escape" || !shown || !shown->is_open()) return Claim::no;
    shown->floats->close(shown->key);
    return Claim::sure;
}

Claim Tooltip::press(Box& box, const Input& input) const {
    auto& shown = box.state<std::optional<Shown>>();
    if (!input.finger) return Claim::no;
    if (input.kind == Input::press) shown.reset();
    if (!input.held) return Claim::maybe;
    if (input.kind == Input::drag) show(box);
    if (!shown) return Claim::no;
    if (input.kind != Input::drag)
        box.ui.after(kSeen, [self = box.weak_from_this(), key = shown->key] {
            const auto box = self.lock();
            auto* shown = box ? &box->state<std::optional<Shown>>() : nullptr;
            if (shown && *shown && (*shown)->key == key) shown->reset();
        });
    return Claim::sure;
}

void Tooltip::show(Box& box) const {
    auto& shown = box.state<std::optional<Shown>>();
    Floats* floats = Box::nearest<Floating>(&box)->floats;
    if (shown || !floats || text.empty()) return;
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
                  Bubble{box.origin() + Point{box.size.width / 2, box.size.height / 2}, bubble},
                  &box);
}

}  // namespace torvale
