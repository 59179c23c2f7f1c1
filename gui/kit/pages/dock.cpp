#include "kit/pages/dock.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kit/controls/elastic.h"
#include "kit/glass/glass.h"
#include "kit/layers/tooltip.h"
#include "toolkit/view/ui.h"

namespace torvale {
namespace {

constexpr double kEdge = 4;  // around the lens, inside the bar
constexpr double kLens = Dock::cell + 8, kNameRoom = Dock::cell - 4;

const Spring kHover = Spring::lasting(0.26, 0.18);

double middle_of(double place) {  // places count from 0, also between two items
    return 2 * kEdge + Dock::cell * (place + 0.5);
}

struct Hold {
    bool down = false, slides = false;
    bool lands = false;           // let go: the lens drops when it is there
    size_t target = 0;            // while it's pressed
    double place = 0;             // of the lens, as the pointer drags it
    double pull = 0;              // beyond the bar's ends
    std::optional<double> hover;  // where the mouse is
};

struct State : Hold {
    Point pointer;  // of the press
    Glass bar, lens, content;
};

double lean(double place) {  // from the middle of an item towards the mouse
    return std::lerp(std::round(place), place, 0.2);
}

}  // namespace

std::vector<View> Dock::make_keys() const {
    std::vector<View> keys;
    for (size_t i = 0; i < items.size(); ++i) {
        const bool is_cut = text_width(items[i].name, name_style()) > kNameRoom;
        keys.push_back(Tooltip{is_cut ? items[i].name : "",
                               KeyTarget{.name = items[i].name,
                                         .on_tap = [select = on_select, i] { select(i); },
                                         .radius = height() / 2 - kEdge,
                                         .role = Role::tab,
                                         .checked = i == selected}});
    }
    return keys;
}

Size Dock::layout(Box& box, Size) const {
    for (size_t i = 0; i < items.size(); ++i) {
        box.children[i]->layout({cell, height() - 2 * kEdge});
        box.children[i]->at = {middle_of(double(i)) - cell / 2, kEdge};
    }
    return {cell * double(items.size()) + 4 * kEdge, height()};
}

TextStyle Dock::name_style() const {  // a little smaller for all when one needs it
    TextStyle style = scaled(type::dock);
    double longest = kNameRoom;
    for (const Item& item : items)
        longest = std::max(longest, text_width(item.name, style));
    style.size *= std::max(kNameRoom / longest, 0.9);
    return style;
}

void Dock::paint_items(Canvas& canvas, const std::vector<double>& shifts, Color color,
                       double zoom) const {
    constexpr double icon = 28;
    const TextStyle style = name_style();
    const double top = (height() - icon - style.line) / 2 - 1;
    for (size_t i = 0; i < items.size(); ++i) {
        const double x = middle_of(double(i)) + shifts[i];
        canvas.save();
        canvas.zoom({x - cell / 2, 0, cell, height()}, zoom);
        canvas.glyph(items[i].glyph, {x - icon / 2, top, icon, icon}, color, 1);
        const double width = std::min(text_width(items[i].name, style), kNameRoom);
        canvas.text(items[i].name, {x - width / 2, top + icon + 1, width + 1, style.line}, style,
                    color);
        canvas.restore();
    }
}

Rect Dock::looks_at(Box& box) const {
    return Box::nearest<GlassRoom>(&box)->on ? box.area().grown(64) : Rect();
}

void Dock::paint(Box& box, Canvas& canvas) const {
    auto& s = box.state<State>();
    const Theme& t = theme();
    const Rect bar = box.area();
    const double round = bar.height / 2, inner = bar.height - 2 * kEdge;
    const bool hovers = s.hover && !s.down, leans = hovers && std::round(*s.hover) == selected;
    const double rest = leans ? lean(*s.hover) : double(selected);
    const double goal = s.slides ? s.place : s.down ? double(s.target) : rest;
    const Spring follow = s.slides ? springs::hold : leans ? kHover : springs::lens;
    const double place = box.animate("lens", goal, follow);
    const double lift = box.animate("lift", s.down || s.lands, springs::drop);
    if (s.lands && lift > 0.975 && std::abs(place - goal) < 0.04) s.lands = false, box.clock();

    // On its way the lens gets longer; when it brakes, shorter.
    const double speed = box.speed("lens"), way = speed < 0 ? -1 : 1;
    const double brake = (follow.damping * speed - follow.stiffness * (goal - place)) * way;
    const double wobble =
        0.2 * std::tanh(std::abs(speed) / 3) - 0.15 * std::tanh(std::max(brake, 0.0) / 25);
    const double jelly = box.animate("jelly", place == goal ? 0 : wobble, springs::jelly);
    const double width = (kLens + 16 * lift) * (1 + jelly);
    const double height = (inner + 16 * lift) * (1 - 1.4 * jelly);
    const Rect lens{middle_of(place) - width / 2, (bar.height - height) / 2, width, height};

    const double mark = box.animate("mark", hovers, springs::fade, 0);
    if (hovers && mark == 0) box.put("marked", lean(*s.hover));  // it comes up in its place
    const double marked = hovers ? box.animate("marked", lean(*s.hover), kHover)
                          : mark ? box.value("marked")
                                 : 0;
    const auto paint_mark = [&] {
        const Rect area{middle_of(marked) - kLens / 2, kEdge, kLens, inner};
        if (mark > 0) canvas.fill(area, t.text.fade(0.08 * mark), inner / 2);
    };

    std::vector<double> shifts;  // of what is on the bar, a little after the mouse
    for (size_t i = 0; i < items.size(); ++i) {
        const double way = hovers ? *s.hover - double(i) : 1;
        const double lean = std::abs(way) > 0.5 ? 0 : way * cell / 10;
        shifts.push_back(box.animate("lean" + std::to_string(i), lean, kHover));
    }

    const double grown = s.down ? 1 : hovers ? 0.4 : 0;
    const Spring grows = s.down || s.lands ? springs::press : springs::settle;
    const double swell = 1 + 16 / bar.width * box.animate("swell", grown, grows);
    const double pull = box.animate("pull", s.pull, s.down ? springs::follow : springs::press);
    canvas.save();
    canvas.move({pull, 0});
    canvas.zoom(bar, swell * (1 + std::abs(pull) / bar.width / 2), swell);
    const auto [glass, fine] = above<GlassRoom>();
    const double lit = std::clamp(lift, 0.0, 1.0);
    if (glass) {
        const double glow = box.animate("glow", s.down, s.down ? springs::lift : springs::settle);
        const double spread = box.animate("spread", !s.down, springs::settle);
        s.bar.paint(box, canvas, {bar, round}, GlassStyle::pill(canvas.dark),
                    {s.pointer, 28 * (1 + 3 * spread), 0.06 * glow * glow});
    } else {
        canvas.shadow(bar, round, 8, 24, t.shadow);
        canvas.shadow(bar, round, 1, 3, t.shadow.fade(0.5));
        canvas.fill(bar, t.pop, round);
    }
    const Path outline = Path::box(lens, height / 2);
    const Goo lens_shape{lens, height / 2};
    if (glass) {
        canvas.fill(outline, t.lens_on_glass.fade(0.85 * (1 - lit)));
        if (lit > 0)
            s.lens.paint_over(box, canvas, lens_shape, GlassStyle::lens(canvas.dark).scaled(lit));
        canvas.save();
        canvas.clip(Path::box(bar.grown(8), 0).without(outline));
    }
    paint_mark();
    paint_items(canvas, shifts, t.soft, 1);
    if (glass) {
        canvas.restore();
    } else {
        canvas.fill(outline, t.lens);
        canvas.fill(outline, t.text.fade(0.08 * lit));
    }
    canvas.save();
    canvas.clip(outline);
    paint_mark();
    // Where the lens doesn't bend what is in it, that is as bright by itself.
    const GlassStyle inside = GlassStyle::lens_content(canvas.dark);
    paint_items(canvas, shifts, t.accent.lit(glass && !fine ? inside.brightness : 1),
                1 + 0.16 * lift);
    if (glass && fine && lit > 0) s.content.paint_over(box, canvas, lens_shape, inside.scaled(lit));
    canvas.restore();
    canvas.restore();
    box.paint_children(canvas);
}

double Dock::place_at(double x) const {
    const double place = (x - middle_of(0)) / cell;
    const double inside = std::clamp(place, 0.0, double(items.size() - 1));
    return inside + rubber_band(place - inside, 0.35);
}

void Dock::hover(Box& box, std::optional<Point> at) const {
    auto& hover = box.state<State>().hover;
    hover.reset();
    if (at && !items.empty()) hover = place_at(at->x);
    box.repaint();
    box.ui.stir();
}

Claim Dock::press(Box& box, const Input& input) const {
    if (items.empty()) return Claim::no;
    auto& s = box.state<State>();
    const double last = double(items.size() - 1);
    const auto nearest = [&](double place) {
        return size_t(std::clamp(std::round(place), 0.0, last));
    };
    const double place = (input.at.x - middle_of(0)) / cell;
    box.repaint();
    if (input.kind == Input::press) {
        static_cast<Hold&>(s) = {.down = true, .target = nearest(place), .hover = s.hover};
        return Claim::maybe;
    }
    s.pointer = input.at;
    if (input.kind == Input::drag) {
        s.slides |= std::abs(input.moved.x) >= 18;
        if (!s.slides) return Claim::maybe;
        s.place = place_at(input.at.x);
        s.pull = rubber_band(input.at.x - std::clamp(input.at.x, 0.0, box.size.width),
                             0.21875 * box.size.height);
        s.target = nearest(place);
        return Claim::sure;
    }
    const Hold held = std::exchange(static_cast<Hold&>(s), {.lands = true, .hover = s.hover});
    if (input.kind == Input::cancel) return Claim::no;
    // Thrown, it goes on for a tenth of a second, but not past the next item.
    const double target = double(held.target), thrown = held.place + input.speed.x / cell * 0.1;
    const size_t chosen =
        held.slides ? nearest(std::clamp(thrown, target - 1, target + 1)) : held.target;
    if (chosen != selected) on_select(chosen);
    return Claim::sure;
}

}  // namespace torvale
