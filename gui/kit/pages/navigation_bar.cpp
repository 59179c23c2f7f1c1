#include "kit/pages/navigation_bar.h"

#include <algorithm>

#include "kit/layers/tooltip.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

struct Pill {  // behind an icon, over which it fades in from its middle
    bool there;
    View child;
    Size layout(Box& box, Size) const {
        const Size own = box.children[0]->layout({24, 24});
        box.children[0]->at = {(64 - own.width) / 2, (32 - own.height) / 2};
        return {64, 32};
    }
    void paint(Box& box, Canvas& canvas) const {
        const double now = box.animate("there", there, Spring::lasting(0.5, 0));
        const double width = 64 * std::max(now, 0.0);
        canvas.fill({32 - width / 2, 0, width, 32}, theme().lens.fade(std::clamp(now, 0.0, 1.0)),
                    16);
        box.paint_children(canvas);
    }
};

}  // namespace

View NavigationBar::build() const {
    const Theme& t = theme();
    std::vector<View> places;
    for (size_t i = 0; i < items.size(); ++i) {
        const bool here = i == selected;
        const View icon =
            Pill{here, Icon{items[i].glyph, 24, here ? t.accent : t.soft, here ? 1.0 : 0.0}};
        const Text name{items[i].name, type::caption.strong(), here ? t.text : t.soft};
        const View place = Press{
            .name = items[i].name,
            .on_tap = [select = on_select, i] { select(i); },
            .role = Role::tab,
            .checked = here,
            .child = Frame{.width = fill,
                           .height = height,
                           .child = Column{.gap = 4, .align = 0.5, .children = {icon, name}}},
        };
        places.push_back(wide(Tooltip{items[i].name, place}));
    }
    return Frame{.width = fill, .height = height, .color = t.pop, .child = Row{.children = places}};
}

}  // namespace torvale
