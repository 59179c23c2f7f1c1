/*
 * Shows a list of choices over the window, either grown out of the control that opened it or
 * placed beside a given spot. Both ways in end in show(), which hands a Menu to the floats. The
 * Menu places its card, paints it opening, open and leaving, and turns pointer and keys into a
 * choice. Closing doesn't remove anything yet: paint() notices that the float leaves, plays the
 * way out and then has end() drop it. With a control the choice waits in `chosen` until then,
 * without one it's carried out at the tap.
 */
#include "kit/floating/menu.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>

#include "kit/controls/key_target.h"
#include "kit/controls/list.h"
#include "kit/floating/drops.h"
#include "kit/floating/lifted.h"
#include "kit/glass/glass.h"
#include "kit/layers/floats.h"
#include "toolkit/boxes/scroll.h"

namespace torvale {
namespace {

constexpr double kInset = 8, kDivider = 17, kRadius = 20, kEdge = 16;
constexpr TextStyle kStyle = type::subheadline;

double row_height() {
    return 24 + scaled(kStyle).line;
}

// Seven and a half rows, so a longer list is cut in the middle of a row. With rows of 44 that's
// 7.5 * 44 + 16 = 346.
double highest() {
    return 7.5 * row_height() + 2 * kInset;
}

// Has to agree with what MenuRow::paint() takes up: 12 at either side, 32 for the glyph, 20 for
// the mark. A name 80 wide with both needs 24 + 32 + 80 + 20 = 156.
double width_of(const MenuItem& item) {
    return 24 + (item.glyph ? 32 : 0) + text_width(item.name, scaled(kStyle)) +
           (item.checked ? 20 : 0);
}

// Menu::press() offers it and MenuRow::paint() reads it. The row is only compared by address; null
// matches none.
struct Held {  // offered to the rows: which one the pointer is on
    const Box* row = nullptr;
    bool operator==(const Held&) const = default;
};

struct MenuRow {
    MenuItem item;
    std::function<void()> choose;
    // `choose` is set for a disabled item too, so it's `item.on_tap` that decides whether there is
    // anything to tap.
    View child = KeyTarget{
        .name = item.name, .on_tap = item.on_tap ? choose : nullptr, .checked = item.checked};

    Size layout(Box& box, Size offered) const {
        return box.children[0]->layout({offered.width, row_height()});
    }
    void paint(Box& box, Canvas& canvas) const {
        const Color color = theme().text.fade(item.on_tap ? 1 : 0.3);
        // The child is compared, not the row's own box, because Menu::row_at() finds the
        // KeyTarget.
        if (above<Held>().row == box.children[0].get())
            canvas.fill(box.area(), {0xBCBCBC, 0xCCCCCC, 0.4, 0.25}, 12);
        // Both ends move inwards past what is drawn there, and the name gets the rest: in a row
        // 200 wide with glyph and mark, x goes to 44 and right to 168, which leaves 124.
        double x = 12, right = box.size.width - 12;
        const double middle = box.size.height / 2;
        if (item.glyph) canvas.glyph(*item.glyph, {x, middle - 10, 20, 20}, color), x += 32;
        if (item.checked)
            canvas.glyph(glyphs::check, {right - 12, middle - 8, 16, 16}, color), right -= 20;
        canvas.text(item.name, {x, 0, right - x, box.size.height}, scaled(kStyle), color);
        box.paint_children(canvas);
    }
};

struct Divider {
    bool operator==(const Divider&) const = default;
    Size layout(Box&, Size offered) const { return {offered.width, kDivider}; }
    void paint(Box& box, Canvas& canvas) const {
        canvas.fill({0, (kDivider - 1) / 2, box.size.width, 1}, theme().line);
    }
};

struct MenuCard {
    View child;
    double bleed() const { return 32; }
    Size layout(Box& box, Size offered) const {
        const Size inside{offered.width - 2 * kInset, offered.height - 2 * kInset};
        const Size rows = box.children[0]->layout(inside);
        box.children[0]->at = {kInset, kInset};
        return {offered.width, rows.height + 2 * kInset};
    }
    void paint(Box& box, Canvas& canvas) const {
        if (!above<GlassRoom>().on) {  // else it lies on the menu's pane
            canvas.shadow(box.area(), kRadius, 8, 24, theme().shadow);
            canvas.shadow(box.area(), kRadius, 1, 3, theme().shadow.fade(0.5));
            canvas.fill(box.area(), theme().pop, kRadius);
        }
        box.paint_children(canvas);
    }
};

// Whether there is a `control` decides nearly everything here. With one, the box fills the window
// and the card lies over the control; without, the box is only as large as the card, and the keys
// stay with `writer`.
struct Menu {
    static constexpr bool takes_over = true;
    Rect anchor;                      // in the window
    std::shared_ptr<Lifted> control;  // one of the drops carries it; none: the menu lies below
    std::weak_ptr<Box> writer;        // then this one goes on hearing the keys
    std::vector<MenuItem> items;
    // Shared, so that the rows, a Menu built anew and end() all mean the same one. It stays empty
    // when the menu is closed without a choice.
    std::shared_ptr<std::function<void()>> chosen;
    Floating self = above<Floating>();
    View child = make_card();

    struct State {
        // Both are set by paint(), so the time counts from the first picture that shows the
        // change.
        std::optional<double> opened, left;  // when
        bool pressed = false;                // a press has begun here
        bool on_row = false;                 // and did so on a row
        bool ended = false;
        Glass glass;
    };

    // Builds the rows and adds up their heights in `y` on the way, to know where the checked one
    // begins before anything is laid out.
    View make_card() const {
        std::vector<View> rows;
        double y = 0, checked = 0;
        for (const MenuItem& item : items) {
            if (item.opens_section && !rows.empty()) rows.push_back(Divider{}), y += kDivider;
            if (item.checked && !checked) checked = y;
            // Only notes what to do; end() does it when the control is back in its place.
            const auto later = [self = self, act = item.on_tap, chosen = chosen] {
                *chosen = act;
                self.close();
            };
            // The focus goes back first, so that the act finds the writer focused.
            const auto at_once = [self = self, act = item.on_tap, writer = writer] {
                return_focus(writer);
                self.then(act)();
            };
            // The two lambdas differ in type, so one is made a std::function to give both branches
            // a common one.
            rows.push_back(MenuRow{item, control ? std::function<void()>(later) : at_once});
            y += row_height();
        }
        // What is checked is in sight, and also something above it.
        const double room = highest() - 2 * kInset - row_height(), start = checked - room * 6 / 13;
        // The room is 6.5 rows, and 6/13 of it is 3: what is checked starts three rows below the
        // top. With rows of 44, one at 396 gives a start of 396 - 132 = 264. Near the top of the
        // list this would be negative and becomes 0.
        return Elastic{.from_edge = true,
                       .child = MenuCard{Scroll{.side = 0,
                                                .widest = fill,
                                                .estimate = row_height(),
                                                .shrinks = true,
                                                .start = std::max(start, 0.0),
                                                .children = rows}}};
    }

    static void return_focus(const std::weak_ptr<Box>& writer) {
        if (const auto box = writer.lock()) box->take_focus();
    }

    double bleed() const { return 64; }
    Access access(Box&) const { return {Role::menu}; }
    // Covers the card as well as the source, as the drops move between the two.
    Rect looks_at(Box& box) const {
        if (!Box::nearest<GlassRoom>(&box)->on || box.children.empty()) return {};
        return box.children[0]->area().moved(box.children[0]->at).joined(source(box)).grown(64);
    }
    Size layout(Box& box, Size offered) const {
        Box& card = *box.children[0];
        // Before source() is asked: that subtracts the box's origin, which the last layout may
        // have moved.
        box.at = {};
        // Each step takes the width so far as its lower limit, so it only grows, from 160 up to
        // 280.
        double width = 160;
        for (const MenuItem& item : items)
            width = std::clamp(width_of(item) + 2 * kInset, width, 280.0);
        const Size own = card.layout(
            {width, std::min(highest(), std::max(offered.height - 2 * kEdge, row_height()))});
        const Rect from = source(box);
        const double lowest = offered.height - kEdge - own.height;
        // When there's too little space, `most` falls below `least`, which std::clamp doesn't
        // allow. Then `least` wins: between 16 and -20 the result is 16.
        const auto inside = [](double at, double least, double most) {
            return std::clamp(at, least, std::max(most, least));
        };
        const double x = control ? from.right() - width : from.x;
        // Over a control near the upper edge the card may go higher than kEdge, so as to stay on
        // it: with from.y = 10, y and the limit are both 2, not 16.
        double y = from.y - kInset, highest = std::max(std::min(kEdge, y), 0.0);
        if (!control) {
            // It goes above only if it doesn't fit below and does fit there. If neither is so,
            // inside() pushes it up over the place.
            highest = kEdge, y = from.bottom() + kInset;
            if (y > lowest && from.y - kInset - own.height >= kEdge)
                y = from.y - kInset - own.height;
        }
        card.at = {inside(x, kEdge, offered.width - kEdge - width), inside(y, highest, lowest)};
        if (control) return offered;  // what is beside it can't be reached
        // The box takes over the card's place and size, so it doesn't cover what is beside the
        // menu.
        box.at = std::exchange(card.at, {});
        return card.size;
    }

    void paint(Box& box, Canvas& canvas) const {
        auto& s = box.state<State>();
        const double now = box.ui.now, closes_in = control ? Drops::closes_in : 0.2;
        if (!s.opened) s.opened = now;
        if (control) control->picture(canvas);  // from now on its place is empty
        if (self.leaves && !s.left) s.left = now;
        // Stops counting once it leaves, so that a menu closed halfway goes back from where it had
        // got to. Without motion it counts as fully open from the start, and ends as soon as it
        // leaves.
        const double open = box.ui.still ? Drops::opens_in : s.left.value_or(now) - *s.opened;
        if (s.left && (box.ui.still || now - *s.left >= closes_in)) end(box);
        if (s.left || open < Drops::opens_in) box.clock();
        if (s.left && control)
            paint_return(box, canvas, open, now - *s.left);
        else if (s.left)
            paint_fading(box, canvas, open, (now - *s.left) / closes_in);
        else
            paint_open(box, canvas, open);
    }

    // Called while painting, so the float isn't dropped here but afterwards; until then the lambda
    // keeps the box alive. `ended` sees to it that a further paint doesn't run the choice twice.
    void end(Box& box) const {
        if (std::exchange(box.state<State>().ended, true)) return;
        box.ui.after(0, [self = self, chosen = chosen, box = box.shared_from_this()] {
            const Now choosing(box.get(), Phase::input);
            if (*chosen) (*chosen)();
            self.floats->drop(self.key);
        });
    }

    // In the box's own coordinates, following the control: if that has moved up by 40 since it was
    // lifted, an anchor at 300 is now at 260.
    Rect source(const Box& box) const {
        return anchor.moved((control ? control->moved() : Point()) - box.origin());
    }

    void paint_open(Box& box, Canvas& canvas, double seconds) const {
        const Rect menu = box.children[0]->area().moved(box.children[0]->at);
        // At rest the rows are painted directly, without clip or filter. Without glass, MenuCard
        // paints its own background.
        if (seconds >= Drops::opens_in) {
            if (above<GlassRoom>().on) paint_drops(box, canvas, {menu, kRadius}, 1);
            return box.paint_children(canvas);
        }
        Drops drops = Drops::opening(menu, source(box), seconds);
        const double there = std::clamp(drops.there, 0.0, 1.0), hidden = (1 - there) * 4;
        const Rect& body = drops.shape.pane;
        if (!control) drops.shape.pill = {};
        const Path body_outline = Path::box(body, drops.shape.radius);
        paint_drops(box, canvas, drops.shape, there);
        // The control's picture is gone after the first quarter: at `there` = 0.1 it has an
        // opacity of 0.6 and a blur of 1.6.
        if (control)
            paint_control(canvas, drops.shape.pill, std::max(1 - there * 4, 0.0), there * 16);
        // A short burst of blur that begins at 0, is at its highest, 1, after 0.069 seconds and
        // then dies away. It's joined with the blur that goes down steadily from 4.
        const double start = seconds / 0.069,
                     flash = std::pow(start, 2.1) * std::exp(2.1 * (1 - start));
        canvas.save();
        canvas.clip(body_outline);
        paint_rows(box, canvas, body, menu, body.width / menu.width, there,
                   std::hypot(hidden, 1.9 * flash));
        canvas.restore();
    }

    void paint_return(Box& box, Canvas& canvas, double opened, double seconds) const {
        constexpr Ease ease{0.25, 0.1, 0.25, 1}, ease_out{0, 0, 0.58, 1};
        const Rect menu = box.children[0]->area().moved(box.children[0]->at);
        const Drops drops = Drops::closing(menu, source(box), opened, seconds);
        // How far the rows had come when it was closed. They fade from there within 0.1 seconds,
        // so closing it early doesn't make them jump.
        const double was = std::clamp(Drops::opening(menu, source(box), opened).there, 0.0, 1.0);
        const double rows = was * (1 - ease_out.at(seconds / 0.1));
        const Rect& body = drops.shape.pane;
        paint_drops(box, canvas, drops.shape, drops.there * (1 - rows));
        paint_control(canvas, drops.shape.pill, std::lerp(0.2, 1, ease.at(seconds / 0.47)), 0);
        // The smaller ratio, so that the rows fit both ways: a body of half the width and a
        // quarter of the height gives 0.25.
        const double factor = std::min(body.width / menu.width, body.height / menu.height);
        paint_rows(box, canvas, body, menu, factor, rows, (1 - rows) * 8);
    }

    // Shrinks a little towards what it was about.
    void paint_fading(Box& box, Canvas& canvas, double opened, double part) const {
        constexpr Ease ease_out{0, 0, 0.58, 1};
        const double gone = ease_out.at(part);
        const Rect menu = box.children[0]->area().moved(box.children[0]->at), from = source(box);
        // The point of the menu nearest to the middle of the source; it stays put while the rest
        // shrinks. For a menu from 100 to 300 and a source around 80, that's its upper edge.
        const Point to{std::clamp(from.center().x, menu.x, menu.right()),
                       std::clamp(from.center().y, menu.y, menu.bottom())};
        canvas.save();
        canvas.zoom({to.x, to.y, 0, 0}, std::lerp(1, 0.8, gone));
        // Everything fades as one picture, so the rows and what is behind them don't show through
        // each other.
        canvas.filtered(menu.grown(40), {.opacity = 1 - gone},
                        [&](Canvas& canvas) { paint_open(box, canvas, opened); });
        canvas.restore();
    }

    static void paint_drops(Box& box, Canvas& canvas, const Goo& shape, double shown) {
        if (above<GlassRoom>().on) {
            const GlassStyle from = GlassStyle::regular(canvas.dark);
            GlassStyle style = from.mixed(GlassStyle::menu(canvas.dark), shown);
            style.blur = GlassStyle::menu(canvas.dark).blur;  // what it looks at stays the same
            return box.state<State>().glass.paint(box, canvas, shape, style);
        }
        canvas.shadow(shape.pane, shape.radius, 8, 24, theme().shadow.fade(shown));
        canvas.shadow(shape.pane, shape.radius, 1, 3, theme().shadow.fade(0.5 * shown));
        canvas.fill(shape.outline(), theme().card.mix(theme().pop, shown));
    }
    // Needs a control; both callers see to that. The area is grown by three times the blur to
    // leave room for its soft edge.
    void paint_control(Canvas& canvas, Rect drop, double shown, double blur) const {
        if (shown <= 0) return;
        const Picture& picture = control->picture(canvas);
        canvas.filtered(drop.grown(3 * blur), {.opacity = shown, .blur = blur},
                        [&](Canvas& canvas) { canvas.stretched(picture, drop); });
    }
    // The rows keep the layout of the open menu. Only their picture is moved, centre to centre,
    // and scaled to the body.
    static void paint_rows(Box& box, Canvas& canvas, Rect body, Rect menu, double factor,
                           double shown, double blur) {
        if (shown <= 0) return;
        canvas.save();
        canvas.move(body.center() - menu.center());
        canvas.zoom(menu, factor);
        canvas.filtered(menu.grown(40), {.opacity = shown, .blur = blur * factor},
                        [&](Canvas& canvas) { box.paint_children(canvas); });
        canvas.restore();
    }

    Claim wheel(Box&, const Input&) const { return Claim::sure; }
    // Nothing has been chosen then, so end() only drops the float.
    Claim press_key(Box&, const Input& input) const {
        if (input.text != "Escape") return Claim::no;  // arrows go from row to row
        return_focus(writer);
        self.close();
        return Claim::sure;
    }
    // Hears both a press that begins on the menu and the one that has opened it and is still held.
    // The latter has `pressed` unset and must have moved more than 8 to mean a row: 6 across and 5
    // down, about 7.8, isn't enough.
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        Box& card = *box.children[0];
        Box* row = row_at(box, input.at);
        // Noted before disabled rows are sorted out below, so a press may begin on one of them and
        // slide to another.
        if (input.kind == Input::press) s.pressed = true, s.on_row = row;
        const bool slid = std::hypot(input.moved.x, input.moved.y) > 8;
        // The press that has opened the menu means a row only when it went on into it.
        const bool chooses = s.pressed ? s.on_row : slid;
        if (!chooses || (row && !row->view->presses)) row = nullptr;
        // The opening press didn't begin in the card, so it's handed on from here, in the card's
        // coordinates, and not before the menu is fully open.
        if (!s.pressed && slid && box.ui.now - s.opened.value_or(box.ui.now) >= Drops::opens_in) {
            Input on_card = input;
            on_card.at = input.at - card.at;
            card.view->input(card, on_card);
        }
        if (input.kind == Input::press && !control && !row) return_focus(writer);
        const bool goes_on = input.kind == Input::press || input.kind == Input::drag;
        box.offer(Held{goes_on ? row : nullptr});
        if (goes_on) return Claim::maybe;
        const bool began_here = std::exchange(s.pressed, false);
        if (input.kind == Input::cancel) return Claim::no;
        // A row is chosen the same way as with the keyboard. Otherwise only a press that began
        // here and ends beside the card closes the menu; letting go of the one that opened it
        // leaves it open.
        if (row)
            row->view->input(*row, {.kind = Input::key, .text = "Enter"});
        else if (began_here && input.is_beside(card.area().moved(card.at)))
            self.close();
        return Claim::sure;
    }

    // Where it's seen.
    static Box* row_at(Box& box, Point at) {
        Box& card = *box.children[0];
        const Point inside = Elastic::below(card, at - card.at);
        if (!card.area().holds(inside)) return nullptr;
        Box* found = box.ui.uppermost(card.origin() + inside);
        return found && found->view->type == typeid(KeyTarget) ? found : nullptr;
    }
};

// Searches depth first, beginning with the box itself; null if there is none.
Box* end_of_row(Box& box) {
    if (box.view->type == typeid(RowEnd)) return &box;
    for (auto& child : box.children)
        if (Box* found = end_of_row(*child)) return found;
    return nullptr;
}

// `doing.box` is read right away, as it's the opener only during the tap. `items` is called
// whenever the Menu is built, while `chosen` is made once outside, so that a choice outlasts a
// rebuild.
void show(Rect anchor, std::shared_ptr<Lifted> control,
          std::function<std::vector<MenuItem>()> items) {
    const auto chosen = std::make_shared<std::function<void()>>();
    const std::weak_ptr<Box> writer = doing.box->weak_from_this();
    above<Floating>().floats->show([=] { return Menu{anchor, control, writer, items(), chosen}; },
                                   control ? nullptr : doing.box);
}

}  // namespace

void open_menu(std::vector<MenuItem> items) {
    Box* source = doing.box;
    Rect area = source->area().moved(source->origin());
    if (Box* end = end_of_row(*source)) {  // a menu comes out of the value that it changes
        const double left = end->origin().x - 7.4;
        // For an end that starts at 300 in a row that ends at 360, around 100: from 292.6 to
        // 353.7, and from 80 to 120.
        area = {left, area.center().y - 20, area.right() - 6.3 - left, 40};
        source = end;
    }
    show(area, std::make_shared<Lifted>(*source, area),
         [items = std::move(items)] { return items; });
}

void open_menu_at(Rect place, std::function<std::vector<MenuItem>()> items) {
    show(place, nullptr, std::move(items));
}

}  // namespace torvale
