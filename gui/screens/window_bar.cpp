/*
 * Builds the bar of the window: a handle to drag it by, then the buttons, and a line beneath. What
 * it shows follows from the state read in build. The buttons and the double click change nothing
 * themselves but hand an altered copy of that state to set, while dragging and closing go to
 * callbacks of their own.
 */
#include "screens/window_bar.h"

#include "kit/glyphs/glyphs.h"
#include "kit/layers/tooltip.h"
#include "kit/pages/sidebar.h"
#include "texts/texts.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

enum class Caption { Minimize, Maximize, Restore, Close };

struct CaptionIcon {
    Caption caption;
    // The default is looked up when an icon is made, so one made inside a view gets the theme of
    // that moment.
    Color color = theme().text;
    bool operator==(const CaptionIcon&) const = default;
    Size layout(Box&, Size) const { return {10, 10}; }
    void paint(Box&, Canvas& canvas) const {
        switch (caption) {
            case Caption::Minimize:
                // A stroke 1 wide around 5.5 covers exactly the row from 5 to 6; around a whole
                // number it would be spread over two rows.
                return canvas.line(Path::line({{0, 5.5}, {10, 5.5}}), color, 1);
            case Caption::Maximize:
                return canvas.frame({0, 0, 10, 10}, color, 1, 1.5);
            case Caption::Restore:
                // The front window takes 8 by 8 at the lower left, and the line draws just the top
                // and right edges of the one behind it.
                canvas.frame({0, 2, 8, 8}, color, 1, 1.5);
                return canvas.line(Path::line({{2.5, 0.5}, {9.5, 0.5, 1.5}, {9.5, 7.5}}), color, 1);
            case Caption::Close:
                canvas.line(Path::line({{0.5, 0.5}, {9.5, 9.5}}), color, 1);
                return canvas.line(Path::line({{9.5, 0.5}, {0.5, 9.5}}), color, 1);
        }
    }
};

// Serves as a width and as a sign: a button given this width is as wide as it's high and gets half
// of that as its radius, which makes a circle. The usual 46 gets square corners.
constexpr double kRound = WindowBar::kHeight;

View button(std::string name, std::function<void()> on_tap, View icon, double width = 46,
            Color color = {0, 0, 0}) {
    return Tooltip{
        name, Press{.name = name,
                    .on_tap = std::move(on_tap),
                    .color = color,
                    .radius = width == kRound ? kRound / 2 : 0,
                    .child = Frame{
                        .width = width, .height = WindowBar::kHeight, .child = std::move(icon)}}};
}

// Hovering changes both the icon and the ground, so the view asks its own box and passes both
// colours on. hovered counts as 1 or 0 in fade, so the ground is seen only under the pointer.
View close_button(std::function<void()> close) {
    return [close = std::move(close)] {
        constexpr Color on_mark{0xFFFFFF, 0x1C1917};
        const Theme& t = theme();
        const bool hovered = doing.box->hovered();
        return button(texts::close(), close,
                      CaptionIcon{Caption::Close, hovered ? on_mark : t.text}, 46,
                      t.mark.fade(hovered));
    };
}

struct Plate {  // continues the sidebar, where there is one
    View child;
    void paint(Box& box, Canvas& canvas) const {
        const Color color = theme().header;
        const bool is_wide = box.size.width > Sidebar::narrow;
        // A translucent colour would let through what was painted before, so the area is cleared
        // first. A bar no wider than the narrow sidebar is painted solid and needs no clearing.
        if (is_wide && color.alpha < 1) canvas.clear(box.area());
        canvas.fill(box.area(), is_wide ? color : color.solid());
        box.paint_children(canvas);
    }
};

// Where the window is dragged, and made large or small again by a double click.
struct Handle {
    std::function<void()> move, resize;
    Size layout(Box&, Size offered) const { return {offered.width, WindowBar::kHeight}; }
    Claim press(Box& box, const Input& input) const {
        // Kept in the box, as the handle itself is const here and has to remember from one event
        // to the next whether the move has begun.
        bool& moves = box.state<bool>();
        if (input.kind == Input::press) {
            moves = false;
            // The second press of a double click resizes at once, without waiting for the release.
            if (input.taps == 2) resize();
        } else if (input.kind == Input::drag && !moves &&
                   (input.along(&Point::x) || input.along(&Point::y))) {
            // Set so that further drags of the same press don't call move again. Until then the
            // claim is a mere maybe, since a press alone is no drag.
            moves = true;
            move();
        }
        return moves ? Claim::sure : Claim::maybe;
    }
};

}  // namespace

View WindowBar::build() const {
    const WindowState& now = **state;
    // now is copied into the action, though it's a reference here, so the action doesn't depend on
    // the cell later. act alters one copy, and the fields it doesn't touch go to set as they were
    // when the bar was built.
    const auto change = [set = set, now](auto act) {
        return [set, now, act] {
            WindowState next = now;
            act(next);
            set(next);
        };
    };
    // Full screen comes first: a window that is both full screen and maximized just leaves full
    // screen and is still maximized. The button and the double click share this.
    const auto resize = change([](WindowState& next) {
        if (next.full_screen)
            next.full_screen = false;
        else
            next.maximized = !next.maximized;
    });
    const std::string resize_name = now.full_screen ? texts::exit_full_screen()
                                    : now.maximized ? texts::restore_down()
                                                    : texts::maximize();
    // A window that isn't free gets an empty view in place of the pin, and the other buttons stay.
    const View buttons =
        Row{.children = {
                now.is_free
                    ? button(now.on_top ? texts::unpin_window() : texts::pin_window(),
                             change([](WindowState& next) { next.on_top = !next.on_top; }),
                             Icon{glyphs::pin, 16, theme().text, now.on_top ? 1.0 : 0.0}, kRound)
                    : View(),
                button(texts::minimize(), change([](WindowState& next) { next.minimized = true; }),
                       CaptionIcon{Caption::Minimize}),
                button(resize_name, resize,
                       CaptionIcon{now.full_screen || now.maximized ? Caption::Restore
                                                                    : Caption::Maximize}),
                close_button(close),
            }};
    const View line = Frame{.width = fill, .height = 1, .color = theme().line, .child = Gap{1}};
    const View handle = Frame{.width = fill, .child = Handle{move, resize}};
    // The line lies below the plate, so the whole is 1 higher than kHeight.
    return Column{.children = {Plate{Frame{.width = fill,
                                           .height = kHeight,
                                           .child = Row{.children = {handle, buttons}}}},
                               line}};
}

}  // namespace torvale
