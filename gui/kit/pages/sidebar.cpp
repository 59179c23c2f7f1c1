/*
 * Lays out and paints a bar of places that stands beside the page or opens over it, depending on
 * the width it is offered. make() fixes the order of the children, the page, the toggle, then a
 * row for each item, and layout() and paint() count on it. layout() works out the state and offers
 * a Pane, which the children and paint() read. Whether the bar is open over the page is kept in
 * the box's Cell<bool>, shared by layout(), the tap handlers, press() and press_key().
 */
#include "kit/pages/sidebar.h"

#include <algorithm>
#include <cmath>

#include "kit/layers/tooltip.h"
#include "texts/texts.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

constexpr double kInset = 4, kRow = 40, kGap = 4, kToggle = 6, kFirst = 58;

double row_height() {  // more for larger text
    return kRow + scaled(type::subheadline).size - type::subheadline.size;
}

// Offered to what is in the bar. `over` says whether it's open over the page.
struct Pane {
    bool roomy = true, open = true;
    double part = 1;  // how far it's open
    double in = 1;    // how far it's in the window
    Cell<bool>* over = nullptr;
    bool operator==(const Pane&) const = default;
    double width() const { return std::lerp(Sidebar::closed, Sidebar::opened, part); }
};

struct Beside {  // the page
    static constexpr bool is_read_first = true;
    View child;
};

struct ToggleIcon {
    Color color = theme().soft;
    Size layout(Box&, Size) const { return {kRow, kRow}; }
    void paint(Box&, Canvas& canvas) const {
        // The divider moves right as the bar opens, and the three strokes end 2.5 before it: at 6
        // when closed, at 9 when open.
        const double middle = std::lerp(8.5, 11.5, above<Pane>().part);
        const auto line = [&](Path path) { canvas.line(path, color, 1.8); };
        canvas.save();
        canvas.move({8, 8});
        line(Path::box({3, 4.5, 18, 15}, 3.5));
        line(Path::line({{middle, 4.5}, {middle, 19.5}}));
        for (const double y : {8.5, 11.0, 13.5})
            line(Path::line({{5.5, y}, {middle - 2.5, y}}));
        canvas.restore();
    }
};

struct Name {  // comes late, when there's room for it
    std::string text;
    Color color = theme().text;
    bool operator==(const Name&) const = default;
    Size layout(Box&, Size offered) const { return {offered.width, row_height()}; }
    void paint(Box& box, Canvas& canvas) const {
        // Nothing shows until the bar is 0.4 open; at 0.7 the name has half its strength. Its area
        // is measured from the full width, so it keeps its place while the bar grows.
        const double shown = std::clamp((above<Pane>().part - 0.4) / 0.6, 0.0, 1.0);
        const Rect area{kRow + 4, 0, Sidebar::opened - kRow - 24, box.size.height};
        if (shown > 0) canvas.text(text, area, scaled(type::subheadline), color.fade(shown));
    }
};

}  // namespace

// Runs as the initialiser of `children`, so it may use just the fields declared before that one.
// It comes before layout() has offered a Pane, which is why the lambdas look it up later.
std::vector<View> Sidebar::make() const {
    std::vector<View> parts{
        page, Beside{[toggle = on_toggle] {
            const Pane& pane = above<Pane>();
            // In a roomy window the caller owns the state and is asked to change it; elsewhere the
            // bar flips its own cell.
            const auto act = [toggle, over = pane.over, roomy = pane.roomy] {
                roomy ? toggle() : void(*over = !**over);
            };
            const std::string name = pane.open ? texts::show_less() : texts::show_more();
            return Tooltip{name,
                           Press{.name = name, .on_tap = act, .radius = 10, .child = ToggleIcon{}}};
        }}};
    for (size_t i = 0; i < items.size(); ++i)
        parts.push_back(Beside{[item = items[i], select = on_select, i,
                                is_selected = i == selected] {
            const Icon icon{item.glyph, 24, theme().soft, double(is_selected)};
            const View row = Press{
                .name = item.name,
                .on_tap =
                    [select, i] {
                        *above<Pane>().over = false;
                        select(i);
                    },
                .role = Role::tab,
                .checked = is_selected,
                .color = theme().text.fade(is_selected ? 0.08 : 0),
                .radius = 10,
                .child = Stack{.children = {Frame{.height = row_height(), .left = 8, .child = icon},
                                            Name{item.name}}},
            };
            return above<Pane>().open ? row : View(Tooltip{item.name, row});
        }});
    return parts;
}

Size Sidebar::layout(Box& box, Size offered) const {
    auto& over = box.state<Cell<bool>>();
    const bool roomy = offered.width > Sidebar::roomy, is_there = offered.width > narrow;
    // Forgotten as soon as the window is roomy or narrow, so the bar isn't open over the page when
    // the width comes back to between 600 and 840.
    if ((!is_there || roomy) && *over) over = false;
    const bool is_open = roomy ? open : *over;
    const double part = std::clamp(box.animate("open", is_open, springs::fade), 0.0, 1.0);
    const double in = std::clamp(box.animate("in", is_there, springs::push), 0.0, 1.0);
    const Pane pane{roomy, is_open, part, in, &over};
    box.offer(pane);
    const double width = box.ui.whole(pane.width()), out = box.ui.whole(width * (1 - in));
    // In a middling window the page gives up 48 at most, so opening covers it instead of pushing
    // it: at a width of 700 it starts at 48 either way.
    const double beside = box.ui.whole((roomy || !is_there ? width : closed) * in);
    Box& page = *box.children[0];
    page.inert = !roomy && is_open;
    page.at = {beside, 0};
    page.layout({offered.width - beside, offered.height});
    // Out of use at once in a narrow window, but hidden only when the slide has ended.
    for (size_t i = 1; i < box.children.size(); ++i)
        box.children[i]->inert = !is_there, box.children[i]->hidden = in == 0;
    box.children[1]->at = {kInset - out, kToggle};
    box.children[1]->layout({kRow, kRow});
    const double row = row_height();
    for (size_t i = 0; i < items.size(); ++i) {
        // With rows of 40 the tops are at 58, 102, 146.
        box.children[i + 2]->at = {kInset - out, kFirst + (row + kGap) * double(i)};
        box.children[i + 2]->layout({width - 2 * kInset, row});
    }
    return offered;
}

void Sidebar::paint(Box& box, Canvas& canvas) const {
    const Theme& t = theme();
    const Pane& pane = above<Pane>();
    // Rounded as in layout(), so the bar's edge and its children move together.
    const double width = box.ui.whole(pane.width()), height = box.size.height;
    const double left = -box.ui.whole(width * (1 - pane.in));
    // The mark stretches towards another place, and when it's there, its end follows.
    const double row = row_height(), goal = kFirst + (row + kGap) * double(selected) + row / 2 - 8;
    // The goal is the top of a mark 16 high in the middle of its row: 70 for the first row of 40,
    // 114 for the second.
    const double ahead = box.animate("ahead", goal, springs::lift);
    const bool is_there = std::abs(ahead - goal) < 1;
    // Until `ahead` is within 1 of the goal, this aims at its own value and so stays where it is.
    const double behind =
        box.animate("behind", is_there ? goal : box.value("behind"), springs::fade);
    // What lies behind the window is seen only beside the page.
    const Color color = pane.roomy ? t.header : t.header.mix(t.header.solid(), pane.part);
    if (t.header.alpha < 1) canvas.clear({0, 0, box.children[0]->at.x, height});
    const auto draw = [&](Canvas& canvas) {
        if (!pane.roomy)
            canvas.shadow({left, 0, width, height}, 0, 0, 16, t.shadow.fade(pane.part));
        canvas.fill({left, 0, width, height}, color);
        canvas.fill(canvas.on_pixels({left + width - 1, 0, 1, height}), t.line);
        for (size_t i = 1; i < box.children.size(); ++i)
            box.children[i]->paint(canvas);
        // With `ahead` at 114 and `behind` at 70 the mark reaches from 70 to 130.
        canvas.fill({left + kInset, std::min(ahead, behind), 3, std::abs(ahead - behind) + 16},
                    t.accent, 1.5);
    };
    box.children[0]->paint(canvas);
    if (pane.in == 1)
        draw(canvas);
    else if (pane.in > 0)
        canvas.filtered(box.area(), {.opacity = pane.in}, draw);
}

// While the bar lies over the page, a press or drag is only a maybe; the first input of another
// kind closes it.
Claim Sidebar::press(Box& box, const Input& input) const {
    auto& over = box.state<Cell<bool>>();
    if (!*over) return Claim::no;
    if (input.kind == Input::press || input.kind == Input::drag) return Claim::maybe;
    over = false;
    return Claim::sure;
}

Claim Sidebar::press_key(Box& box, const Input& input) const {
    auto& over = box.state<Cell<bool>>();
    if (!*over || input.text != "Escape") return Claim::no;
    over = false;
    return Claim::sure;
}

}  // namespace torvale
