/*
 * Builds a text field out of a bare `Field`, the frame around it, an eye for secrets and the error
 * below. A single line stands directly in its padding, while a longer text scrolls in a part of
 * limited height. The frame paints by the state of its own box, and whether a secret is shown is
 * kept in the state of the box being built.
 */
#include "kit/forms/text_field.h"

#include <algorithm>

#include "kit/controls/button.h"
#include "kit/floating/selectable.h"
#include "kit/glyphs/glyphs.h"
#include "texts/texts.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/view/ui.h"

namespace torvale {
namespace {

struct FieldFrame {
    static constexpr bool is_field = true;
    bool wrong, filled;
    View child;

    void paint(Box& box, Canvas& canvas) const {
        const Theme& t = theme();
        const bool has_focus = box.has_focus(), hovered = box.hovered();
        const Color calm = filled ? t.text.fade(0) : hovered ? t.text : t.outline;
        // An error outranks focus, and focus outranks hovering. A wrong field changes its color
        // under the pointer only while it has no focus.
        const Color color = wrong       ? (hovered && !has_focus ? t.on_calm : t.mark)
                            : has_focus ? t.primary
                                        : calm;
        const double radius = filled ? 24 : 12;
        if (filled) canvas.fill(box.area(), t.lens, radius);
        box.paint_children(canvas);
        canvas.frame(box.area(), box.animate("color", color, springs::lift),
                     box.animate("width", has_focus ? 2 : 1, springs::lift), radius);
    }
    // All of the field comes into sight, then the caret, which counts more.
    void reveal(Box& box, Rect) const { box.ui.reveal(box); }
};

// Starts at 0 when the error first appears. At exactly 1 the children are painted directly,
// without the filter; the clamp keeps the opacity in range if the spring overshoots.
struct FadeIn {
    View child;
    void paint(Box& box, Canvas& canvas) const {
        const double shown = box.animate("shown", 1, springs::fade, 0);
        const auto draw = [&](Canvas& canvas) { box.paint_children(canvas); };
        if (shown == 1) return draw(canvas);
        canvas.filtered(box.area(), {.opacity = std::clamp(shown, 0.0, 1.0)}, draw);
    }
};

// Passes on the smaller of the two heights, so the child never gets more than was offered.
struct AtMost {
    double height;
    View child;
    Size layout(Box& box, Size offered) const {
        return box.children[0]->layout({offered.width, std::min(height, offered.height)});
    }
};

}  // namespace

View TextField::build() const {
    // Lives in the box's state and not in this view, which is made anew; so the choice outlasts a
    // build and the eye's `on_tap` can hold a reference to it.
    auto& revealed = doing.box->state<Cell<bool>>();
    const bool hidden = secret && !*revealed;
    const View eye = IconButton{
        .name = hidden ? texts::show_password() : texts::hide_password(),
        .glyph = hidden ? glyphs::eye : glyphs::crossed_eye,
        .on_tap = [&revealed] { revealed = !*revealed; },
        .ink = error.empty() ? theme().soft : theme().mark,
    };
    // `secret` follows the eye, but `is_sensitive` doesn't: a password stays sensitive while it
    // can be read.
    const View field = Field{
        .text = text,
        .name = name,
        .hint = hint,
        .has_lines = lines != 1,
        .least_lines = least_lines,
        .most = most,
        .takes = takes,
        .secret = hidden,
        .is_sensitive = secret,
        .error = error,
        .takes_focus = takes_focus,
        .on_enter = on_enter,
        .on_menu = open_editing_menu,
    };
    const double room = filled ? 13 : 16;
    const View line = Frame{.width = fill,
                            .left = room,
                            .top = room,
                            .right = room,
                            .bottom = room,
                            .align = {0, 0},
                            .child = field};
    constexpr double edge = 6;  // where no text comes, however it's scrolled
    // The padding is split in two: 6 stay outside of the scrolled part, the rest scrolls with the
    // text. With a room of 16 that is 10 inside and 6 outside, so a list at its beginning has the
    // same 16 above its text as a single line. The height counts only the inner share: for 8
    // lines, 8 line heights and 20.
    const View lines_in_sight =
        AtMost{lines * scaled(type::body).line + 2 * (room - edge), Scroll{.top = room - edge,
                                                                           .side = room,
                                                                           .bottom = room - edge,
                                                                           .widest = fill,
                                                                           .shrinks = true,
                                                                           .children = {field}}};
    const View list = Frame{.width = fill, .top = edge, .bottom = edge, .child = lines_in_sight};
    const View row =
        Row{.children = {lines == 1 ? line : list, when(secret, Frame{.right = 4, .child = eye})}};
    const View below = Frame{.left = 16,
                             .top = 4,
                             .right = 16,
                             .child = Text{error, type::footnote, theme().mark, any_lines}};
    return Column{
        .children = {FieldFrame{!error.empty(), filled, row}, when(!error.empty(), FadeIn{below})}};
}

void lead_to_error() {
    doing.box->ui.show_wrong_field();
}

}  // namespace torvale
