/*
 * Shows pages in a panel over the window: at its side, at its bottom or as a form in the middle.
 * The pages are in one shared Cell, which open_sheet() fills and Route changes; opened from within
 * a sheet, a page is added to that one. A single value, `in`, from 0 for outside to 1 for in
 * place, moves the panel and fades the scrim, driven by a spring or by the finger. Once a closed
 * sheet has got to 0, paint() drops it.
 */
#include "kit/floating/sheet.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "kit/layers/floats.h"
#include "kit/pages/page.h"
#include "kit/theme/themes.h"

namespace torvale {
namespace {

struct SheetPage {  // told apart by its place
    size_t key;
    View child;
};

// Outside a sheet `pages` is null, which is how open_sheet() and leave_sheet_page() tell.
struct Route {  // offered to all in the sheet
    std::shared_ptr<Cell<std::vector<View>>> pages;
    Floating sheet;

    void push(View page) const {
        // The size is read before the page is added, so the key is its index: the second page gets
        // 1.
        pages->edit([&](auto& all) { all.push_back(SheetPage{all.size(), std::move(page)}); });
    }
    void back() const {
        // The last page isn't taken away but closes the sheet, so there's still something to show
        // on the way out.
        if ((*pages)->size() == 1) return sheet.close();
        pages->edit([](auto& all) { all.pop_back(); });
    }
    bool operator==(const Route&) const = default;
};

struct Sheet {
    static constexpr bool clips = true;
    SheetKind kind;
    std::shared_ptr<Cell<std::vector<View>>> pages;
    Floating self = above<Floating>();
    View child = hold_pages();

    struct State {
        bool dragged = false;
        double from = 0, in = 0;
    };

    View hold_pages() const {
        const Route route{pages, self};
        const bool fits = kind != SheetKind::side;
        const View inside = [route, fits] {
            return Pages{
                .on_back = [route] { route.back(); }, .fits = fits, .children = **route.pages};
        };
        return Offer{raised(theme()), Offer{SheetRoom{true, fits}, Offer{route, inside}}};
    }

    Access access(Box&) const { return {Role::dialog}; }

    Size layout(Box& box, Size offered) const {
        // place() moves only the panel, while paint() draws around it. That needs a new picture
        // just when the panel or `in` has changed.
        const Rect was = panel_of(box);
        const double was_in = box.state<State>().in;
        place(box, offered);
        // Its corners, its handle and the scrim.
        if (panel_of(box) != was || box.state<State>().in != was_in) box.repaint();
        return offered;
    }
    static Rect panel_of(const Box& box) {
        return box.children[0]->area().moved(box.children[0]->at);
    }
    void place(Box& box, Size offered) const {
        Box& panel = *box.children[0];
        auto& s = box.state<State>();
        // While it's dragged, `in` is what press() has put there; otherwise it springs to 1, or to
        // 0 when leaving. Leaving wins over a drag.
        const bool held = s.dragged && !self.leaves;
        const double in = s.in =
            held ? box.value("in") : box.animate("in", !self.leaves, springs::push, 0);
        // If `in` goes past 1, the panel still stays at its place.
        const double away = std::max(1 - in, 0.0);
        panel.layered = away > 0;  // it only moves
        if (kind == SheetKind::side) {
            // A window 1200 wide gives 480, one of 800 gives 360 rather than 320, and one of 300
            // is filled.
            const double width =
                std::min(std::clamp(0.4 * offered.width, 360.0, 560.0), offered.width);
            panel.layout({width, offered.height});
            panel.at = {box.ui.whole(offered.width - width * (1 - away)), 0};
            return;
        }
        const bool form = kind == SheetKind::form;
        const double room = form ? 24 : 0, width = std::min(offered.width - 2 * room, 520.0);
        const double height =
            panel.layout({width, offered.height - 2 * std::max(room, 24.0)}).height;
        const double top = form ? (offered.height - height) / 2 : offered.height - height;
        // Slides between its resting place and just below the window; at `in` = 0 its top is at
        // the lower edge.
        panel.at = {box.ui.whole((offered.width - width) / 2),
                    box.ui.whole(std::lerp(top, offered.height, away))};
    }

    void paint(Box& box, Canvas& canvas) const {
        const double in = std::clamp(box.state<State>().in, 0.0, 1.0);
        if (self.leaves && in == 0) self.floats->drop(self.key);
        canvas.fill(box.area(), theme().scrim.fade(in));
        const Rect area = panel_of(box);
        canvas.save();
        if (kind == SheetKind::form) canvas.clip(Path::box(area, 34));
        if (kind == SheetKind::bottom) canvas.clip(Path::box(area, 28, 0));
        canvas.fill(area, raised(theme()).page);  // also where a page is lower than the sheet
        box.paint_children(canvas);
        if (kind == SheetKind::bottom)
            canvas.fill({area.center().x - 14, area.y + 6, 28, 4}, theme().soft, 2);
        canvas.restore();
    }

    Claim wheel(Box&, const Input&) const { return Claim::sure; }
    Claim press_key(Box&, const Input& input) const {
        if (input.text != "Escape") return Claim::no;
        Route{pages, self}.back();
        return Claim::sure;
    }
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        if (input.kind == Input::press) return s.dragged = false, Claim::maybe;
        const Rect panel = panel_of(box);
        // The way out is to the right for a side sheet and down for the others; below, one piece
        // of code does for both.
        const auto axis = kind == SheetKind::side ? &Point::x : &Point::y;
        const double length = kind == SheetKind::side ? panel.width : panel.height;
        box.relayout();
        if (input.kind == Input::drag) {  // on its first page it can be pulled out
            const bool can = (*pages)->size() == 1 && panel.holds(input.at);
            if (!s.dragged && !(can && input.along(axis) && input.moved.*axis > 0))
                return Claim::maybe;
            // What was moved before the drag took hold is subtracted, so the panel doesn't jump:
            // taken at 10 and now at 110, with a length of 400, `in` is 1 - 100 / 400 = 0.75.
            if (!std::exchange(s.dragged, true)) s.from = input.moved.*axis;
            box.put("in", std::clamp(1 - (input.moved.*axis - s.from) / length, 0.0, 1.0));
            return Claim::sure;
        }
        if (std::exchange(s.dragged, false)) {
            // Outwards is negative, as `in` gets smaller: 600 a second over a length of 400 is
            // -1.5.
            const double in = box.value("in"), speed = -(input.speed.*axis) / length;
            box.put("in", in, thrown(speed));
            // A cancelled drag never closes it; the panel springs back.
            if (input.kind == Input::release && is_thrown_out(in, speed)) self.close();
        } else if (input.kind == Input::release && input.is_beside(panel)) {
            // A tap beside the panel goes back one page, and closes the sheet only from the first.
            Route{pages, self}.back();
        }
        return Claim::sure;
    }
};

}  // namespace

void open_sheet(SheetKind kind, View page) {
    if (const Route& route = above<Route>(); route.pages) return route.push(std::move(page));
    const auto pages = std::make_shared<Cell<std::vector<View>>>();
    pages->edit([&](auto& all) { all.push_back(SheetPage{0, std::move(page)}); });
    // The Cell is made outside the lambda, so a Sheet built anew keeps its pages.
    above<Floating>().floats->show([=] { return Sheet{kind, pages}; });
}

void leave_sheet_page() {
    if (const Route& route = above<Route>(); route.pages) route.back();
}

}  // namespace torvale
