#include "kit/floating/menu.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kit/controls/key_target.h"
#include "kit/glyphs/glyphs.h"
#include "kit/layers/floats.h"

namespace torvale {
namespace {

constexpr double kRow = 44, kInset = 8, kDivider = 17, kRadius = 20;
constexpr TextStyle kStyle = type::subheadline;

double width_of(const MenuItem& item) {
    return 24 + (item.glyph ? 32 : 0) + text_width(item.name, kStyle) + (item.checked ? 20 : 0);
}

struct Menu {
    static constexpr bool takes_over = true;
    Rect anchor;  // in the window
    bool below;   // it, not over its end
    std::vector<MenuItem> items;
    Floating self = above<Floating>();
    std::vector<View> children = make_keys();

    struct State {
        Rect area;
        int held = -1;         // the row under the pointer
        bool pressed = false;  // a press has begun here
    };

    std::vector<View> make_keys() const {
        std::vector<View> keys;
        for (const MenuItem& item : items)
            keys.push_back(KeyTarget{.name = item.name,
                                     .on_tap = item.on_tap ? self.then(item.on_tap) : nullptr,
                                     .checked = item.checked});
        return keys;
    }

    Access access(Box&) const { return {Role::menu}; }
    Size layout(Box& box, Size offered) const {
        Rect& area = box.state<State>().area;
        double width = 160, y = kInset;
        for (const MenuItem& item : items)
            width = std::clamp(width_of(item) + 2 * kInset, width, 280.0);
        for (size_t i = 0; i < items.size(); ++i) {
            if (i && items[i].opens_section) y += kDivider;
            box.children[i]->layout({width - 2 * kInset, kRow});
            box.children[i]->at = {kInset, y};
            y += kRow;
        }
        const double height = y + kInset;
        const Rect from = anchor.moved(box.origin() * -1);
        const auto inside = [](double at, double length, double room) {
            return std::clamp(at, 8.0, std::max(room - length - 8, 8.0));
        };
        const bool has_room = from.bottom() + 8 + height < offered.height;
        const double x = below ? from.x : from.right() - 6.3 - width;
        const double top = !below     ? from.y - 1.5
                           : has_room ? from.bottom() + 8
                                      : from.y - 8 - height;
        area = {inside(x, width, offered.width), inside(top, height, offered.height), width,
                height};
        for (auto& row : box.children)
            row->at = row->at + Point{area.x, area.y};
        return offered;
    }

    void paint(Box& box, Canvas& canvas) const {
        const auto& s = box.state<State>();
        const Theme& t = theme();
        const double shown = presence(box, self.leaves ? springs::droplet : springs::menu);
        const auto between = [&](double from, double to) { return std::lerp(from, to, shown); };
        const double middle = anchor.center().y - box.origin().y;
        const Rect from{below ? anchor.x - box.origin().x : s.area.right() - 60, middle - 16, 60,
                        32};
        const Rect card{between(from.x, s.area.x), between(from.y, s.area.y),
                        between(from.width, s.area.width), between(from.height, s.area.height)};
        const double radius = between(16, kRadius);
        const auto draw = [&](Canvas& canvas) {
            canvas.shadow(card, radius, 8, 24, t.shadow);
            canvas.shadow(card, radius, 1, 3, t.shadow.fade(0.5));
            const Path outline = Path::box(card, radius);
            canvas.fill(outline, t.pop);
            canvas.save();
            canvas.clip(outline);
            canvas.move({card.right() - s.area.right(), card.y - s.area.y});  // grows with its card
            canvas.zoom({s.area.right(), s.area.y, 0, 0}, card.width / s.area.width);
            for (size_t i = 0; i < items.size(); ++i)
                paint_row(*box.children[i], canvas, items[i], s.held == int(i));
            box.paint_children(canvas);
            canvas.restore();
        };
        if (shown < 1)
            canvas.filtered(card.grown(32), {.opacity = std::clamp(4 * shown, 0.0, 1.0)}, draw);
        else
            draw(canvas);
    }

    void paint_row(const Box& row, Canvas& canvas, const MenuItem& item, bool held) const {
        const Theme& t = theme();
        const Rect area = row.area().moved(row.at);
        const Color color = item.on_tap ? t.text : t.text.fade(0.3);
        if (item.opens_section && &item != &items.front())
            canvas.fill({area.x, area.y - (kDivider + 1) / 2, area.width, 1}, t.line);
        if (held) canvas.fill(area, {0xBCBCBC, 0xCCCCCC, 0.4, 0.25}, 12);
        double x = area.x + 12, right = area.right() - 12;
        if (item.glyph) canvas.glyph(*item.glyph, {x, area.y + 12, 20, 20}, color), x += 32;
        if (item.checked)
            canvas.glyph(glyphs::check, {right - 12, area.y + 14, 16, 16}, color), right -= 20;
        canvas.text(item.name, {x, area.y + 12, right - x, 20}, kStyle, color);
    }

    Claim input(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        if (input.kind == Input::wheel) return Claim::sure;
        if (input.kind == Input::key) {
            if (input.text != "Escape") return Claim::no;  // arrows go from row to row
            self.close();
            return Claim::sure;
        }
        s.held = -1;
        for (size_t i = 0; i < items.size(); ++i)
            if (box.children[i]->area().moved(box.children[i]->at).holds(input.at) &&
                items[i].on_tap)
                s.held = int(i);
        box.repaint();
        if (input.kind == Input::press) s.pressed = true;
        if (input.kind == Input::press || input.kind == Input::drag) return Claim::sure;
        const int chosen = std::exchange(s.held, -1);
        const bool pressed_here = std::exchange(s.pressed, false);
        // The press that has opened the menu chooses only when it went on into it.
        const bool meant = pressed_here || std::hypot(input.moved.x, input.moved.y) > 8;
        if (input.kind == Input::release && meant && chosen >= 0)
            self.then(items[size_t(chosen)].on_tap)();
        else if (pressed_here && !s.area.holds(input.at))
            self.close();
        return Claim::sure;
    }
};

}  // namespace

void open_menu(std::vector<MenuItem> items) {
    const Box& control = *doing.box;
    const Rect anchor = control.area().moved(control.origin());
    above<Floating>().floats->show([=] { return Menu{anchor, false, items}; });
}

void open_menu_at(Rect place, std::vector<MenuItem> items) {
    above<Floating>().floats->show([=] { return Menu{place, true, items}; });
}

}  // namespace torvale
