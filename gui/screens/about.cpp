/*
 * Builds the about page: a bar that leads back, the wordmark with the version, an offer to
 * download a newer version if there is one, and a link to the licenses. Its callbacks hold `app`
 * by reference, so it must outlive the page.
 */
#include "screens/app.h"
#include "screens/back_bar.h"
#include "screens/wordmark.h"

namespace torvale {
namespace {

View new_version(App& app) {
    const std::string version = app.new_version();
    if (version.empty()) return Gap{0};
    return Column{.gap = 12,
                  .align = 0.5,
                  .children = {Text{texts::new_version(version)},
                               FilledButton{texts::download(), app.download_update}}};
}

}  // namespace

View about(App& app) {
    // The offer is passed as a function and not as a finished view, so that it can follow
    // `new_version` while the page is open.
    const View page = Page{
        .bar = back_bar(texts::about(), [&app] { app.back(); }),
        .children = {Frame{
            .width = fill,
            .top = 83,
            .child = Column{.align = 0.5,
                            .children = {Wordmark{40}, Gap{12},
                                         Text{app.version, type::footnote, theme().soft}, Gap{32},
                                         [&app] { return new_version(app); }}}}},
    };
    const View link = Press{
        .name = texts::licenses(),
        .on_tap = [&app] { app.open([&app] { return licenses(app); }); },
        .look = PressLook::fade,
        .radius = 20,
        .child = Label{texts::licenses(), theme().soft, 0, 12, type::footnote},
    };
    // The link has a frame of its own at the bottom, apart from the column above.
    return Stack{
        .children = {
            page,
            Frame{.width = fill, .height = fill, .bottom = 16, .align = {0.5, 1}, .child = link}}};
}

}  // namespace torvale
