/*
 * Builds a card with a glyph, a title, an explanation and buttons, and shows plain messages in a
 * dialog with a single button to confirm.
 */
#include "screens/notice.h"

#include "kit/controls/list.h"
#include "kit/floating/dialog.h"
#include "texts/texts.h"

namespace torvale {

View Notice::build() const {
    const Theme& t = theme();
    const View heading = Row{.gap = 10,
                             .children = {Icon{glyph, 24, is_error ? t.mark : t.primary},
                                          wide(Heading{.text = title, .lines = any_lines})}};
    const View explanation =
        Frame{.right = 8, .child = Text{text, type::subheadline, t.soft, any_lines}};
    const View buttons = Flow{.gap = 4, .align = 1, .children = actions};
    const View card = Frame{
        .width = fill,
        .left = 16,
        .top = 14,
        .right = 8,
        .bottom = 6,
        .align = {0, 0},
        .color = t.card,
        .radius = 12,
        .child = Column{.gap = 6, .children = {heading, explanation, buttons}},
    };
    // The space above belongs to this outer frame, since the card paints its own whole area in its
    // colour.
    return Frame{.width = fill, .top = 16, .align = {0, 0}, .child = card};
}

// Returns once the dialog is handed over; it doesn't wait for the user's answer.
void tell(Floats& floats, std::string text) {
    floats.show(
        Dialog{.title = texts::tip(), .text = std::move(text), .actions = {{texts::confirm()}}});
}

}  // namespace torvale
