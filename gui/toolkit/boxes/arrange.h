/*
 * Views that arrange children: a layout here lays out the children in the room offered, sets their
 * places relative to its own box and returns the size it takes. A child's size is known once its
 * layout has run, so alignment across the direction comes in a later pass. Tabs also keeps state
 * in its box, which layout writes and paint then reads, so layout has to come first.
 */
#pragma once

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "toolkit/boxes/theme.h"
#include "toolkit/view/ui.h"

namespace torvale {

// Where things are aligned: 0 at the start, 0.5 in the middle, 1 at the end.

struct Column {
    double gap = 0, align = 0;
    std::vector<View> children;
    Size layout(Box& box, Size offered) const {
        // Starting at -gap cancels the gap before the first child: with a gap of 10, heights of 20
        // and 30 give places 0 and 30 and a height of 60.
        Size size{0, -gap};
        for (auto& child : box.children) {
            Size own = child->layout({offered.width, offered.height - size.height - gap});
            child->at.y = size.height + gap;
            size = {std::max(size.width, own.width), child->at.y + own.height};
        }
        for (auto& child : box.children)
            child->at.x = (size.width - child->size.width) * align;
        return size;
    }
};

struct Row {  // children with `width = fill` share what the others leave
    double gap = 0, align = 0.5;
    std::vector<View> children;
    Size layout(Box& box, Size offered) const {
        // Children that don't grow are measured first, in order, and what is left is shared
        // equally. Of 300 with two gaps of 10, fixed widths of 50 and 80 leave 150 for one that
        // grows.
        double left = offered.width - gap * (double(box.children.size()) - 1), height = 0, x = 0;
        int growing = 0;
        for (auto& child : box.children) {
            if (child->view->grows)
                ++growing;
            else
                left = std::max(left - child->layout({left, offered.height}).width, 0.0);
        }
        for (auto& child : box.children) {
            if (child->view->grows) child->layout({left / growing, offered.height});
            child->at.x = x;
            x += child->size.width + gap;
            height = std::max(height, child->size.height);
        }
        for (auto& child : box.children)
            child->at.y = (height - child->size.height) * align;
        return {x - gap, height};
    }
};

struct Flow {  // as wide as it may be; what has no more room in a row goes on below
    double gap = 0, below = 0, align = 0;
    std::vector<View> children;
    Size layout(Box& box, Size offered) const {
        std::vector<Box*> row;
        double width = -gap, y = 0;
        const auto end_row = [&] {
            double x = (offered.width - width) * align, height = 0;
            for (const Box* child : row)
                height = std::max(height, child->size.height);
            for (Box* child : row) {
                child->at = {x, y + (height - child->size.height) / 2};
                x += child->size.width + gap;
            }
            y += height + below, width = -gap, row.clear();
        };
        for (auto& child : box.children) {
            const double own = child->layout({offered.width, fill}).width;
            // A child wider than the offer still gets a row, as an empty row isn't ended. With 100
            // offered and a gap of 10, widths 40 and 40 make 90; another 30 would make 130 and
            // goes below.
            if (!row.empty() && width + gap + own > offered.width) end_row();
            row.push_back(child.get()), width += gap + own;
        }
        // The last row is still open here. Its end adds the space below once too often, which the
        // result takes off.
        end_row();
        return {offered.width, y - below};
    }
};

struct Stack {  // one above the other
    std::vector<View> children;
};

struct Frame {                     // room around a child, perhaps on a surface
    double width = 0, height = 0;  // 0: as the child needs
    double left = 0, top = 0, right = 0, bottom = 0;
    Point align = {0.5, 0.5};
    Color color = {0, 0, 0};
    double radius = 0;
    View child = {};
    Size layout(Box& box, Size offered) const {
        double beside = left + right, above = top + bottom;
        if (width) offered.width = std::min(width, offered.width);
        if (height) offered.height = std::min(height, offered.height);
        Box* inner = box.children.empty() ? nullptr : box.children[0].get();
        Size own;
        if (inner) own = inner->layout({offered.width - beside, offered.height - above});
        // A set width stands whatever the child needs; align shares out the spare room. In a width
        // of 100 with 10 on both sides, a child 40 wide and centred is at 10 + 40 * 0.5 = 30.
        Size size{width ? offered.width : own.width + beside,
                  height ? offered.height : own.height + above};
        if (inner)
            inner->at = {left + (size.width - beside - own.width) * align.x,
                         top + (size.height - above - own.height) * align.y};
        return size;
    }
    void paint(Box& box, Canvas& canvas) const {
        if (color.alpha) canvas.fill(box.area(), color, radius);
        box.paint_children(canvas);
    }
};

inline View wide(View child) {  // at the start of all the width there is
    return Frame{.width = fill, .align = {0, 0.5}, .child = child};
}

inline View when(bool shown, View view) {
    return shown ? view : View();
}

struct Group {  // rows that share a card, in a Column or a Scroll
    static constexpr bool group = true;
    std::vector<View> children;
};

enum class TabChange { jump, fade, slide };

struct Tabs {  // shows one of its children; the others keep their boxes, and so their state
    static constexpr bool clips = true;
    size_t shown = 0;
    TabChange change = TabChange::fade;
    std::vector<View> children;

    struct State {
        std::optional<size_t> now;
        size_t before = 0;
        double in = 1;
    };
    Size layout(Box& box, Size offered) const {
        auto& s = box.state<State>();
        const bool slides = change == TabChange::slide;
        // On the first layout now is empty, so nothing moves. Later a change restarts the motion
        // at 0, or at 1 for a jump, which is over at once.
        if (s.now && *s.now != shown) s.before = *s.now, box.put("in", change == TabChange::jump);
        s.now = shown;
        const double in =
            std::clamp(box.animate("in", 1, slides ? springs::push : springs::fade), 0.0, 1.0);
        if (std::exchange(s.in, in) != in) box.repaint();
        // Towards a higher index the new tab comes from the right. With a width of 400 and the
        // motion at 0.25, it is at 300 and the old one at -100.
        const double way = !slides ? 0 : s.before < shown ? offered.width : -offered.width;
        for (size_t i = 0; i < box.children.size(); ++i) {
            Box& child = *box.children[i];
            child.inert = i != shown;
            // The old tab stays visible until the motion reaches 1, though it's inert from the
            // start. Hidden tabs aren't laid out.
            child.hidden = child.inert && (in == 1 || i != s.before);
            child.at.x = box.ui.whole(i == shown ? way * (1 - in) : -way * in);
            if (!child.hidden) child.layout(offered);
        }
        return offered;
    }
    void paint(Box& box, Canvas& canvas) const {
        const auto& s = box.state<State>();
        const auto draw = [&](Canvas& canvas) { box.children[shown]->paint(canvas); };
        if (s.in < 1) box.children[s.before]->paint(canvas);
        if (s.in < 1 && change != TabChange::slide)
            canvas.filtered(box.area(), {.opacity = s.in}, draw);
        else
            draw(canvas);
    }
};

}  // namespace torvale
