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

View empty_page(App& app, std::string title) {  // until it's drawn
    return Page{.bar = {.lead = RoundButton{texts::back(), glyphs::back, [&app] { app.back(); }},
                        .title = Heading{title}}};
}

struct PageAt {
    App* app;
    Place key;
    bool operator==(const PageAt&) const = default;
    View build() const {
        switch (key) {
            case Place::Nodes:
                return nodes(*app);
            case Place::About:
                return about(*app);
            case Place::Routing:
                return empty_page(*app, texts::routing());
            case Place::Licenses:
                return empty_page(*app, texts::licenses());
            case Place::Main:
                break;
        }
        return main_places(*app);
    }
};

}  // namespace

View screens_of(App& app) {
    return app.floats.over([&app] {
        std::vector<View> pages;
        for (const Place place : *app.route)
            pages.push_back(PageAt{&app, place});
        return Pages{.on_back = [&app] { app.back(); }, .children = pages};
    });
}

}  // namespace torvale
