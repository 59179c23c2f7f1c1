#include "kit/forms/text_field.h"

#include "kit/controls/button.h"
#include "kit/floating/selectable.h"
#include "kit/glyphs/glyphs.h"
#include "texts/texts.h"
#include "toolkit/view/ui.h"

namespace torvale {
namespace {

struct FieldFrame {
    bool wrong, filled;
    View child;

    void paint(Box& box, Canvas& canvas) const {
        const Theme& t = theme();
        const bool has_focus = box.has_focus(), hovered = box.hovered();
        const Color calm = filled ? t.text.fade(0) : hovered ? t.text : t.outline;
        const Color color = wrong       ? (hovered && !has_focus ? t.on_calm : t.mark)
                            : has_focus ? t.primary
                                        : calm;
        const double radius = filled ? 24 : 12;
        if (filled) canvas.fill(box.area(), t.lens, radius);
        canvas.frame(box.area(), box.animate("color", color, springs::lift),
                     box.animate("width", has_focus ? 2 : 1, springs::lift), radius);
        box.paint_children(canvas);
    }
};

}  // namespace

View TextField::build() const {
    auto& revealed = doing.box->state<Cell<bool>>();
    const bool hidden = secret && !*revealed;
    const View eye = IconButton{
        .name = hidden ? texts::show_password() : texts::hide_password(),
        .glyph = hidden ? glyphs::eye : glyphs::crossed_eye,
        .on_tap = [&revealed] { revealed = !*revealed; },
        .ink = error.empty() ? theme().soft : theme().mark,
    };
    const View field = Field{
        .text = text,
        .name = name,
        .hint = hint,
        .lines = lines,
        .least_lines = least_lines,
        .most = most,
        .secret = hidden,
        .error = error,
        .takes_focus = takes_focus,
        .on_enter = on_enter,
        .on_menu = open_editing_menu,
    };
    const double room = filled ? 13 : 16;
    const View inside = Frame{.width = fill,
                              .left = room,
                              .top = room,
                              .right = room,
                              .bottom = room,
                              .align = {0, 0},
                              .child = field};
    const View row = Row{.children = {inside, when(secret, Frame{.right = 4, .child = eye})}};
    const View below = Frame{.left = 16,
                             .top = 4,
                             .right = 16,
                             .child = Text{error, type::footnote, theme().mark, any_lines}};
    return Column{
        .children = {FieldFrame{!error.empty(), filled, row}, when(!error.empty(), below)}};
}

void lead_to_error() {
    doing.box->ui.show_wrong_field();
}

}  // namespace torvale
