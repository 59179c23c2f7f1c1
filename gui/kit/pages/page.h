#pragma once

#include <string>
#include <vector>

#include "kit/controls/activity.h"
#include "kit/controls/list.h"
#include "kit/pages/bar_button.h"
#include "toolkit/boxes/scroll.h"

namespace torvale {

struct Card {
    static constexpr double width = fill;
    View child;
    View build() const {
        return Frame{
            .width = fill,
            .left = 16,
            .top = 10,
            .right = 16,
            .bottom = 10,
            .align = {0, 0},
            .color = theme().card,
            .radius = 12,
            .child = child,
        };
    }
};

// The rows of a page, on its colour. While it comes or goes they are drawn only once.
struct PageRows {
    View child;
    Size layout(Box& box, Size offered) const {
        const double in = above<PageMotion>().in;
        box.layered = in > 0 && in < 1;
        return box.children[0]->layout(offered);
    }
    void paint(Box& box, Canvas& canvas) const {
        canvas.fill(box.area(), theme().page);
        box.paint_children(canvas);
    }
};

// Over the rows of a page, which fade below it.
struct PageBar {
    static constexpr bool is_read_first = true;
    View lead = {}, title = {}, action = {};
    bool loading = false;
    Color page = theme().page;
    View child = {};
    double bleed() const { return 16; }
    void paint(Box& box, Canvas& canvas) const {
        constexpr double solid = 56;  // behind what is written there
        canvas.fill({0, 0, box.size.width, solid}, page.fade(0.96));
        canvas.fall({0, solid, box.size.width, 20}, page.fade(0.96));
        box.paint_children(canvas);
    }
};

struct SheetRoom {  // offered to the pages of a sheet
    bool yes = false;
    bool fits = false;  // it's as high as they are
    bool operator==(const SheetRoom&) const = default;
};

struct DockRoom {  // offered to the pages that a dock floats over
    double height = 0;
    bool operator==(const DockRoom&) const = default;
};

struct Page {
    std::string keep = {};  // the list's place is kept by this name
    PageBar bar;
    std::vector<View> children;
    View build() const {
        const SheetRoom& sheet = above<SheetRoom>();
        const auto [beside, side] = above<ListInsets>();
        PageBar over = bar;
        // In a bar there isn't room for any size.
        const TextSize size{std::min(above<TextSize>().factor, 1.34)};
        const View title = bar.title ? View(Offer{size, bar.title}) : View();
        const View parts = Frame{
            .width = fill,
            .height = sheet.fits ? 68.0 : 72.0,
            .left = bar.lead ? side : 16,
            .right = side,
            .child = Row{.gap = side, .children = {bar.lead, wide(title), bar.action}},
        };
        over.child = Column{.children = {parts, LoadingBar{bar.loading}}};
        const View rows = Scroll{.top = sheet.fits ? 33.0 : 49.0,
                                 .side = beside,
                                 .bottom = sheet.yes ? 20 : 24 + above<DockRoom>().height,
                                 .keep = keep,
                                 .shrinks = sheet.fits,
                                 .bar = sheet.fits ? 68.0 : 72.0,
                                 .children = children};
        return Stack{.children = {PageRows{rows}, over}};
    }
};

}  // namespace torvale
