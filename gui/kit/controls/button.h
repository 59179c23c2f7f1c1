/*
 * Builds buttons with a label or an icon around Press. The pills choose their colours and go
 * through labelled, which sets the shape and puts a centred Label inside, while the icon buttons
 * wrap their sign in a Frame and the Press in a Tooltip. The same on_tap goes to Press and to
 * ink_of, so leaving it out also fades the ink. RoundButton goes through afloat as well, which
 * trades its card colour for glass if the GlassRoom above is on.
 */
#pragma once

#include <algorithm>
#include <functional>
#include <string>

#include "kit/controls/activity.h"
#include "kit/controls/elastic.h"
#include "kit/glass/glass.h"
#include "kit/layers/tooltip.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/text.h"

namespace torvale {

// Buttons with a label. One without `on_tap` is disabled.

struct Label {  // what all of them have on them
    std::string text;
    Color color;
    double width = 0, side = 24;
    static inline const TextStyle usual = type::subheadline.strong().figures();
    TextStyle style = usual;
    double height = 40;
    static constexpr double least_width = 64;
    // Has to stay below text, style and color, which it reads: members are initialized in the
    // order of their declaration.
    View child = Text{text, style, color, any_lines, 0.5};
    // A set width is cut to what is offered; otherwise the text decides, with 64 at least. With a
    // side of 24, a text 30 wide gives 78, and one 10 wide gives 64 instead of 58.
    Size layout(Box& box, Size offered) const {
        const double room = width ? std::min(width, offered.width) : offered.width;
        const Size own = box.children[0]->layout({room - 2 * side, fill});
        const Size size{width ? room : std::max(own.width + 2 * side, least_width),
                        std::max(height, own.height + 12)};
        box.children[0]->at = {(size.width - own.width) / 2, (size.height - own.height) / 2};
        return size;
    }
};

inline Color ink_of(const std::function<void()>& on_tap, Color color) {
    return on_tap ? color : theme().text.fade(0.38);
}

// A pill with its name on it.
inline View labelled(Press pill, Color ink, double width, double side = 24) {
    // Replaces whatever look and radius the caller gave. 20 is half of the label's usual height,
    // so the ends are round.
    pill.look = PressLook::fade, pill.radius = 20;
    pill.child = Label{pill.name, ink_of(pill.on_tap, ink), width, side};
    return pill;
}

struct FilledButton {
    std::string name;
    std::function<void()> on_tap = {};
    double width = 0;  // 0: as the label needs
    View build() const {
        const Theme& t = theme();
        const Color color = on_tap ? t.primary : t.text.fade(0.12);
        return labelled({.name = name, .on_tap = on_tap, .color = color, .ring_outside = true},
                        t.on_primary, width);
    }
};

struct OutlinedButton {
    std::string name;
    std::function<void()> on_tap = {};
    double width = 0;
    View build() const {
        const Theme& t = theme();
        const Color line = on_tap ? t.outline : t.text.fade(0.12);
        return labelled({.name = name, .on_tap = on_tap, .line = line}, t.primary, width);
    }
};

struct TextButton {
    std::string name;
    std::function<void()> on_tap = {};
    double width = 0;  // 0: as the label needs
    View build() const {
        return labelled({.name = name, .on_tap = on_tap}, theme().accent, width, side);
    }

    // As wide as it is with this name.
    static double width_for(const std::string& name) {
        // Has to match the sums in Label::layout for a text on one line: 80 wide gives 104, and 30
        // gives 64 instead of 54.
        return std::max(text_width(name, scaled(Label::usual)) + 2 * side, Label::least_width);
    }

  private:
    static constexpr double side = 12;
};

struct IconButton {
    std::string name;
    Glyph glyph;
    std::function<void()> on_tap = {};
    // Read when the button is made, not in build.
    Color ink = theme().soft;
    std::string subject = {};  // tells those who don't see it from others of its name
    View build() const {
        const Frame icon{.width = 40, .height = 40, .child = Icon{glyph, 24, ink_of(on_tap, ink)}};
        return Tooltip{name, Press{
                                 .name = name,
                                 .on_tap = on_tap,
                                 .look = PressLook::fade,
                                 .radius = 20,
                                 .child = ReadAs{subject, icon},
                             }};
    }
};

// Floats on a page, on a pane of glass where that's on.
inline View afloat(Press button, std::function<GlassStyle(bool dark)> glass) {
    button.look = PressLook::none;
    if (above<GlassRoom>().on) {
        // With its colour faded out the button lets the pane show, which takes over its radius to
        // keep the same outline.
        button.color = button.color.fade(0);
        button.child = OnGlass{std::move(glass), button.radius, button.child};
    }
    return Elastic{.child = std::move(button)};
}

struct RoundButton {
    std::string name;
    Glyph glyph;
    std::function<void()> on_tap = {};
    bool is_busy = false;  // with what it was pressed for
    double size = 36, icon = 20;
    // While busy, Press gets no on_tap, so a second press can't start the work again.
    View build() const {
        const Color color = ink_of(on_tap, theme().text);
        // The cast gives both branches one type, since Activity and Icon have none in common.
        const View sign = is_busy ? View(Activity{}) : Icon{glyph, icon, color, 1};
        return Tooltip{name, afloat({.name = name,
                                     .on_tap = is_busy ? nullptr : on_tap,
                                     .color = theme().card,
                                     .radius = size / 2,
                                     .child = Frame{.width = size, .height = size, .child = sign}},
                                    GlassStyle::regular)};
    }
};

}  // namespace torvale
