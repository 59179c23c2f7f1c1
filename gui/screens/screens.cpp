/*
 * Puts the window together from App: banners over floats over a sidebar, and in it the main places
 * with the pages opened from them. Measured finds out during layout whether the window is wide,
 * and layout() then picks wide_window() or narrow(). Both read the same tab and opened pages from
 * App, so a change of width changes only the arrangement.
 */
#include <algorithm>

#include "kit/controls/button.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/dock.h"
#include "kit/pages/lower_edge.h"
#include "kit/pages/navigation_bar.h"
#include "kit/pages/page.h"
#include "kit/pages/sidebar.h"
#include "screens/app.h"
#include "screens/back_bar.h"
#include "texts/texts.h"
#include "toolkit/boxes/pages.h"
#include "toolkit/boxes/roaming.h"

namespace torvale {
namespace {

// The position here is the number in app.tab, 0 for home and 1 for settings, so the children of
// both Tabs below have to keep this order.
std::vector<Dock::Item> places() {
    return {{texts::home(), glyphs::dashboard}, {texts::settings(), glyphs::gear}};
}

TabChange tab_change(App& app) {
    const bool slides = app.preferences->settings.app.tab_animation == TabAnimation::Slide;
    return slides ? TabChange::slide : TabChange::fade;
}

struct OpenedPage {  // keeps what was typed, and its place, when the layout changes
    static constexpr bool roams = true;
    size_t key;
    View child;
};

// One that belongs to a main place, with those that were opened from it.
View pages(App& app, size_t tab, View root, bool fades = false) {
    std::vector<View> pages{std::move(root)};
    // Keeps the order of opening: with pages opened in tabs 0, 1 and 0, tab 0 gets its root, the
    // first and the third.
    for (const App::Opened& opened : *app.opened)
        if (opened.tab == tab) pages.push_back(OpenedPage{opened.key, opened.page});
    return Pages{.on_back = [&app] { app.back(); }, .fades = fades, .children = std::move(pages)};
}

// The dock, or the bar that the user has chosen instead. It's the same one in each layout.
View dock(App& app, bool has_room) {
    const auto select = [&app](size_t tab) { app.tab = tab; };
    const bool floats = app.preferences->settings.app.floating_navigation_bar;
    // One branch is made a View by hand, since a Dock and a NavigationBar have no type in common.
    const View bar = floats
                         ? View(Dock{.items = places(), .selected = *app.tab, .on_select = select})
                         : NavigationBar{places(), *app.tab, select};
    return Roaming{"dock", LowerEdge{has_room, floats ? Dock::above_edge : 0, bar}};
}

// Opened pages cover the dock.
View narrow(App& app) {
    const View main = [&app] {
        const bool floats = app.preferences->settings.app.floating_navigation_bar;
        // A floating dock also covers the gap beneath it; the plain bar touches the edge.
        const double covered = floats ? Dock::above_edge + Dock::height() : NavigationBar::height;
        const View pages =
            Tabs{.shown = *app.tab,
                 .change = tab_change(app),
                 .children = {[&app] { return home(app); }, [&app] { return settings(app); }}};
        return Stack{.children = {Offer{DockRoom{covered}, pages}, dock(app, true)}};
    };
    // The dock is part of the root here, which is why opened pages lie over it.
    return pages(app, *app.tab, main);
}

// The places stay at hand, each with the pages that were opened there.
View wide_window(App& app) {
    const View pages_of_all = Tabs{
        .shown = *app.tab,
        .change = TabChange::jump,
        .children = {[&app] { return pages(app, 0, [&app] { return home(app); }, true); },
                     [&app] { return pages(app, 1, [&app] { return settings(app); }, true); }}};
    // Here the dock comes after the pages in the stack and would lie over an opened one, so it's
    // left out while the current place has any.
    const bool is_covered = std::ranges::count(*app.opened, *app.tab, &App::Opened::tab) > 0;
    return Stack{.children = {pages_of_all, when(!is_covered, dock(app, false))}};
}

View layout(App& app) {
    const auto toggle = [&app] {
        app.preferences.update([](Preferences& now) {
            bool& is_open = now.settings.app.sidebar_expanded;
            // Turns over the value found at the time of the change, not the one that was drawn.
            is_open = !is_open;
        });
    };
    return Sidebar{
        .items = places(),
        .selected = *app.tab,
        .on_select = [&app](size_t tab) { app.tab = tab; },
        .open = app.preferences->settings.app.sidebar_expanded,
        .on_toggle = toggle,
        .page = [&app] { return above<Room>().is_wide ? wide_window(app) : narrow(app); },
    };
}

// Offers what depends on the width before it lays out the child, as the views below choose by it.
// A width of exactly Sidebar::narrow still counts as narrow.
struct Measured {
    View child;
    Size layout(Box& box, Size offered) const {
        box.offer(Room{offered.width > Sidebar::narrow});
        box.offer(ListInsets::in(offered.width));
        return box.children[0]->layout(offered);
    }
};

}  // namespace

// Measured is outermost, so banners and floats get the same offers as the pages.
View screens_of(App& app) {
    return Measured{app.banners.over(app.floats.over([&app] { return layout(app); }))};
}

}  // namespace torvale
