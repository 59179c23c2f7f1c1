#include "kit/controls/button.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/dock.h"
#include "kit/pages/page.h"
#include "screens/app.h"
#include "texts/texts.h"
#include "toolkit/boxes/pages.h"

namespace torvale {
namespace {

View main_places(App& app) {
    const View dock = Dock{
        .items = {{texts::home(), glyphs::dashboard}, {texts::settings(), glyphs::gear}},
        .selected = *app.tab,
        .on_select = [&app](size_t tab) { app.tab = tab; },
    };
    return Stack{.children = {Tabs{.shown = *app.tab,
                                   .children = {[&app] { return home(app); },
                                                [&app] { return settings(app); }}},
                              Frame{.width = fill,
                                    .height = fill,
                                    .bottom = Dock::above_edge,
                                    .align = {0.5, 1},
                                    .child = dock}}};
}

struct OpenedPage {
    size_t key;
    View child;
};

}  // namespace

View screens_of(App& app) {
    return app.banners.over(app.floats.over([&app] {
        std::vector<View> pages{OpenedPage{0, [&app] { return main_places(app); }}};
        for (const App::Opened& opened : *app.opened)
            pages.push_back(OpenedPage{opened.key, opened.page});
        return Pages{.on_back = [&app] { app.back(); }, .children = pages};
    }));
}

}  // namespace torvale
