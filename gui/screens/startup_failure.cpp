/*
 * Shows why the program couldn't start and lets the user copy the reason, clear the stored data or
 * leave. The constructor takes from the error what the page needs; view puts the page beneath the
 * layers for dialogs and banners, and the buttons call the handlers further down. Both dialogs
 * lead to clear, which leaves on success and otherwise stays with a banner. The views and dialogs
 * hold a bare this, so the object has to outlive them.
 */
#include "screens/startup_failure.h"

#include <cerrno>
#include <utility>

#include "kit/color/scheme.h"
#include "kit/controls/button.h"
#include "kit/floating/dialog.h"
#include "kit/floating/selectable.h"
#include "kit/glyphs/glyphs.h"
#include "kit/theme/themes.h"
#include "texts/texts.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

// The scheme is made from this number alone, so the page needs no stored setting for its colours.
constexpr uint32_t kSeed = 0xCE2026;
// kBar counts the line above the buttons too: 1 for the line and 71 for the buttons.
constexpr double kWidest = 720, kSide = 32, kBar = 72;

// The way back that destroys something, beside the two that don't.
struct ClearButton {
    std::function<void()> on_tap;
    View build() const {
        const std::string name = texts::clear_data();
        return Press{.name = name,
                     .on_tap = on_tap,
                     .look = PressLook::fade,
                     .radius = 20,
                     .child = Label{name, theme().mark, 0, 20}};
    }
};

}  // namespace

// The three codes mean a full disk, a used-up quota and a read-only file system. Any other, such
// as EIO, leaves the button for clearing in place.
StartupFailure::StartupFailure(const Error& error, Ways ways)
    : reason_(error.text()),
      is_disks_(error.os_code == ENOSPC || error.os_code == EDQUOT || error.os_code == EROFS),
      ways_(std::move(ways)) {}

// The theme is offered outermost, so that page, dialogs and banners are all within it. page is
// passed as a function because it calls theme(), which has to happen inside that offer.
View StartupFailure::view() {
    return Offer{themed(seeded_scheme(kSeed)),
                 banners_.over(floats_.over([this] { return page(); }))};
}

View StartupFailure::page() {
    const Theme& t = theme();
    const View badge = Frame{
        .width = 48,
        .height = 48,
        .color = t.calm,
        .radius = 24,
        .child = Icon{glyphs::warning, 24, t.mark},
    };
    const View box = Frame{
        .width = fill,
        .left = 16,
        .top = 12,
        .right = 16,
        .bottom = 12,
        .align = {0, 0},
        .color = t.calm,
        .radius = 12,
        .child = SelectableText{.text = reason_,
                                .name = texts::error_details(),
                                .style = type::footnote,
                                .color = t.on_calm},
    };
    // The bar lies over the scrolled text, so the text ends with 72 + 24 = 96 of free space;
    // without it the last lines would stay hidden behind the buttons.
    return Frame{
        .width = fill,
        .height = fill,
        .align = {0, 0},
        .color = t.page,
        .child = Stack{.children = {Scroll{.top = 28,
                                           .side = kSide,
                                           .bottom = kBar + 24,
                                           .widest = kWidest,
                                           .children = {badge, Gap{16},
                                                        Text{texts::startup_failed(),
                                                             type::title2.strong(700)},
                                                        Gap{6},
                                                        Text{is_disks_ ? texts::disk_takes_nothing()
                                                                       : texts::startup_explained(),
                                                             type::subheadline, t.soft, any_lines},
                                                        Gap{20},
                                                        Text{texts::error_details(),
                                                             type::footnote.strong(), t.soft},
                                                        Gap{6}, box}},
                                    actions()}},
    };
}

View StartupFailure::actions() {
    const Theme& t = theme();
    const View buttons = Frame{
        .width = fill,
        .height = kBar - 1,
        .right = kSide,
        .align = {1, 0.5},
        .color = t.page,
        .child = Row{.gap = 8,
                     .children = {when(!is_disks_, ClearButton{[this] { ask_to_clear(); }}),
                                  OutlinedButton{texts::copy(), [this] { copy(); }},
                                  FilledButton{texts::exit(), ways_.leave}}},
    };
    // Fills the whole page and sets the column at its lower edge, since the stack gives both
    // children the same area.
    return Frame{
        .width = fill,
        .height = fill,
        .align = {0, 1},
        .child =
            Column{.children = {Frame{.width = fill, .height = 1, .color = t.line, .child = Gap{1}},
                                buttons}},
    };
}

void StartupFailure::copy() {
    ways_.copy(reason_);
    banners_.show(texts::copied(), BannerLevel::success);
}

// Cancel has no action of its own, so the page stays as it was.
void StartupFailure::ask_to_clear() {
    floats_.show(Dialog{
        .title = texts::clear_data(),
        .text = texts::clear_warning(),
        .actions = {{texts::cancel()}, {texts::confirm(), [this] { clear(); }, true}},
    });
}

// Here Cancel leaves the program, and the dialog can't be dismissed, so one of the two answers has
// to be given. It goes into floats_, not into a view, and may thus be asked for before view is
// called.
void StartupFailure::ask_to_start_over() {
    floats_.show(Dialog{
        .title = texts::tip(),
        .text = texts::settings_damaged(),
        .actions = {{texts::cancel(), ways_.leave}, {texts::confirm(), [this] { clear(); }}},
        .can_dismiss = false,
    });
}

// The program is left only after the data has been cleared. On failure the error goes into the
// banner and nothing else changes, so the user can try again or leave by himself.
void StartupFailure::clear() {
    if (const auto cleared = ways_.clear_data())
        ways_.leave();
    else
        banners_.show(texts::clear_failed(cleared.error().text()), BannerLevel::error);
}

}  // namespace torvale
