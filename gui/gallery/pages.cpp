/*
 * Draws two pictures of the kit's navigation: a sheet of docks, bars, page changes and sidebars in
 * many states, and one whole settings page. In draw_places, small factories return builder lambdas
 * whose selection or open state sits in cells held by shared_ptr, so that it outlives the factory
 * call. Taps and drags change a cell, and the builder reads its value whenever it runs. A factory
 * is called anew for each specimen, so that what one act does can't show in another picture.
 * draw_page needs no act and takes its picture straight from a Stage.
 */
#include "gallery/sheet.h"
#include "kit/controls/button.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/navigation_bar.h"
#include "kit/pages/page.h"
#include "kit/pages/sidebar.h"
#include "toolkit/boxes/roaming.h"

namespace torvale {
namespace {

// The order counts: index 0 is home and 1 is settings. The specimens below use these indexes both
// for the first selection and to find the name to tap, in whichever language look has.
std::vector<Dock::Item> places(Look look) {
    return {{look.say("Home", "主页"), glyphs::dashboard},
            {look.say("Settings", "设置"), glyphs::gear}};
}

struct Leaf {  // a page with its place in the route as key
    // 0 for the first page, 1 for the second. The first page keeps its key while the second joins
    // or leaves the route, so the two can be told apart from one build to the next.
    int key;
    View page;
    View build() const { return page; }
};

// A page that leads to another one.
View journey(Look look) {
    // The builder runs after journey has returned, so it takes copies of these strings instead of
    // references.
    const std::string nodes = look.say("Choose a node", "选择节点"),
                      home = look.say("Home", "主页");
    return [=] {
        // The state is kept by the box that is being built, not by the lambda, which can therefore
        // run again and find the same cell. go holds a reference to it, so the cell has to outlive
        // this run of the builder.
        auto& away = doing.box->state<Cell<bool>>();
        // One toggle serves both ways: the row on the first page, the Back button and the drag
        // back all call it. It has to be called once for each change, as a second call would undo
        // the first.
        const auto go = [&away] { away = !*away; };
        const View first = Page{
            .bar = {.title = Heading{home, type::page_title}},
            .children = {Gap{35},
                         ListRow{
                             .name = "Go", .title = Text{nodes}, .trail = forward(), .on_tap = go}},
        };
        const View second = Page{
            .bar = {.lead = BarButton{"Back", glyphs::back, go},
                    .title = Heading{nodes},
                    .action = BarButton{"Refresh", glyphs::refresh, [] {}}},
            .children = {Gap{35}, Group{{ListRow{.title = Text{"Tokyo 01"}},
                                         ListRow{.title = Text{"Seoul 01"}}}}},
        };
        // Made from the cell on each run: only the first page while away is false, both once it is
        // true. The first stays in the route beneath the second, so that it is there to be seen
        // when the second is dragged aside.
        std::vector<View> route{Leaf{0, first}};
        if (*away) route.push_back(Leaf{1, second});
        return Pages{.on_back = go, .children = route};
    };
}

}  // namespace

Picture draw_places(Look look) {
    const auto items = places(look);
    // The factory borrows items, as it is called only while draw_places runs. The builder that it
    // returns copies them and shares the cell.
    const auto dock = [&](size_t selected) -> View {
        // Both the builder and select hold this pointer, so a selection made by one is seen by the
        // other. In `**place` the first star follows the pointer and the second reads the cell.
        const auto place = std::make_shared<Cell<size_t>>(selected);
        return [place, items] {
            const auto select = [place](size_t to) { *place = to; };
            return Frame{.left = 24,
                         .top = 12,
                         .child = Dock{.items = items, .selected = **place, .on_select = select}};
        };
    };
    const auto fixed_bar = [&]() -> View {
        // Starts at home, so that the tap on items[1] in the sheet really changes the selection.
        const auto place = std::make_shared<Cell<size_t>>(0);
        return [place, items] {
            return NavigationBar{items, **place, [place](size_t to) { *place = to; }};
        };
    };
    const auto slide = [](double to) {
        // The point counts from the corner of the stage, which has 12 of room around the specimen,
        // so (79, 55) is (67, 43) in the specimen. The last argument is false: the drag isn't let
        // go, and the picture shows the dock while it is held. With `to` as 0 it is a mere press.
        return [to](Stage& stage) { stage.drag({79, 55}, {to, 0}, 0.3, false); };
    };
    const auto sidebar = [&](bool open) -> View {
        // Settings is selected at first, to match the page. That page is built once, outside the
        // builder, so when another place is chosen only the selection moves and the page stays the
        // same.
        const auto place = std::make_shared<Cell<size_t>>(1);
        const auto is_open = std::make_shared<Cell<bool>>(open);
        const View page = Page{
            .bar = {.title = Text{items[1].name, type::page_title}},
            .children = {SectionTitle{items[1].name},
                         ListRow{.title = Text{look.say("About", "关于")}}},
        };
        return [=] {
            return Sidebar{
                .items = items,
                .selected = **place,
                .on_select = [place](size_t to) { *place = to; },
                .open = **is_open,
                .on_toggle = [is_open] { *is_open = !**is_open; },
                .page = page,
            };
        };
    };
    // The distance is 110 in each case, and `seconds` sets the speed: 0.5 gives 220 a second, 0.05
    // gives 2200, which makes it a throw. `later` is the time between the end of the drag and the
    // picture.
    const auto drag_back = [](double seconds, bool release, double later) -> Act {
        return [=](Stage& stage) {
            // Waits a second by default, so the second page has come to rest before the drag
            // begins.
            tap("Go")(stage);
            stage.drag({60, 150}, {110, 0}, seconds, release);
            stage.wait(later);
        };
    };
    // roomy and narrow differ only in width. The same sidebar(true) is labelled open in the first
    // and closed in the second, where Expand has to be tapped to see it over the page.
    const Size small{320, 200}, bar{236, 94}, roomy{880, 170}, narrow{640, 170};
    // A specimen without an act is shown at rest. Taps within film wait 0 seconds, because film
    // adds the wait for each frame itself; the default second would come on top of it.
    return draw_sheet(
        look, 1880,
        {{
            {"Dock",
             {{"at rest", bar, dock(0)},
              {"focus", bar, dock(0), focus},
              {"pressed", bar, dock(1), slide(0)},
              {"half way", bar, dock(0), slide(43)},
              {"beyond its end", bar, dock(0), slide(220)}}},
            {"Another place is tapped",
             film([&] -> Specimen { return {"", bar, dock(0), tap(items[1].name, 0)}; },
                  {0, 3, 6, 9, 12, 18, 24})},
            {"Fixed bar",
             {{"at rest", {320, 80}, fixed_bar()},
              {"another place is tapped", {320, 80}, fixed_bar(), tap(items[1].name, 0.1)},
              {"focus", {320, 80}, fixed_bar(), focus}}},
            {"A page comes",
             film([&] -> Specimen { return {"", small, journey(look), tap("Go", 0)}; },
                  {1, 3, 6, 10, 20})},
            {"It is dragged back, let go, and thrown",
             {{"dragged", small, journey(look), drag_back(0.5, false, 0)},
              {"let go", small, journey(look), drag_back(0.5, true, 0.1)},
              {"thrown", small, journey(look), drag_back(0.05, true, 0.1)}}},
            {"Sidebar of a roomy window",
             {{"open", roomy, sidebar(true)},
              {"closed", roomy, sidebar(false)},
              {"closes", roomy, sidebar(true), tap(look.say("Collapse", "收起"), 0.08)},
              {"goes to another place", roomy, sidebar(true), tap(items[0].name, 0.1)}}},
            {"of a narrower one",
             {{"closed", narrow, sidebar(true)},
              {"open over the page", narrow, sidebar(true), tap(look.say("Expand", "展开"))}}},
        }});
}

// A whole page as a screen would write it.
Picture draw_page(Look look) {
    // The picture is taken without any act, so the rows have nothing to do.
    const auto act = [] {};
    const auto row = [&](Glyph glyph, std::string title, View trail = {}) {
        return ListRow{.name = title,
                       .lead = Icon{glyph},
                       .title = Text{title},
                       .trail = trail,
                       .on_tap = act};
    };
    const Color red = Theme().mark;
    const std::string log_out = look.say("Log out", "退出登录");
    const Text up_to_date{look.say("You're up to date", "已是最新版本"), type::footnote,
                          Theme().soft};
    // Made apart from the others because row has no parameter for `on`. It has to be set before
    // the group below takes its copy.
    ListRow start = row(glyphs::power, look.say("Launch at startup", "开机自启"));
    start.on = true;
    const View page = Page{
        .bar = {.title = Text{look.say("Settings", "设置"), type::page_title}},
        .children =
            {
                SectionTitle{look.say("Account", "账户")},
                Group{{
                    row(glyphs::info, "ada.lin@example.com"),
                    row(glyphs::open_outside, look.say("Dashboard", "控制台")),
                }},
                SectionTitle{look.say("General", "通用")},
                Group{{
                    row(glyphs::language, look.say("Language", "语言"),
                        options(look.say("English", "中文"))),
                    row(glyphs::brush, look.say("Theme", "主题"),
                        options(look.say("Follow system", "跟随系统"))),
                    start,
                    row(glyphs::refresh, look.say("Check for updates", "检查更新"), up_to_date),
                    row(glyphs::info, look.say("About", "关于"), forward()),
                }},
                Gap{35},
                ListRow{.name = log_out,
                        .lead = Icon{glyphs::padlock, 24, red},
                        .title = Text{log_out, type::body, red},
                        .on_tap = act},
            },
    };
    // Index 1 is settings, the page that is drawn here. Selecting another place does nothing.
    const View dock = Dock{.items = places(look), .selected = 1, .on_select = [](size_t) {}};
    // Fills the whole screen to place the dock in it: halfway across, at the lower end, and
    // Dock::above_edge away from the edge.
    const View over = Frame{.width = fill,
                            .height = fill,
                            .bottom = Dock::above_edge,
                            .align = {0.5, 1},
                            .child = dock};
    // Shade gets the address of this cell, so it needs a name and has to live until the picture
    // has been taken.
    const Cell<bool> dark = look.dark;
    return Stage(Shade{&dark, Stack{.children = {page, over}}}, {420, 741}, look.scale).shown;
}

}  // namespace torvale
