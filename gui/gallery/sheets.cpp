/*
 * Draws a sheet of pictures of pages that open over others: side, bottom and form sheets, and
 * containers that grow out of a row. Each specimen starts as a window with a list of three places,
 * and nothing is open until its act taps one. Taps find rows and buttons by name, so the names
 * given to page_of and those in the acts have to agree. Acts are put together from taps and pulls,
 * and filmed shows one of them at several moments.
 */
#include "gallery/sheet.h"
#include "kit/controls/button.h"
#include "kit/controls/list.h"
#include "kit/floating/container.h"
#include "kit/floating/sheet.h"
#include "kit/glyphs/glyphs.h"
#include "kit/layers/floats.h"
#include "kit/pages/page.h"

namespace torvale {
namespace {

// on_back decides two things: with it the page has a Back button and a headline, without it no
// button and the style of a page title. All rows share one on_tap, so whichever is tapped leads to
// the same place.
View page_of(const std::string& title, std::vector<std::string> names, std::function<void()> on_tap,
             std::function<void()> on_back = {}) {
    std::vector<View> rows;
    for (const std::string& name : names)
        rows.push_back(ListRow{.name = name,
                               .lead = Icon{glyphs::pin},
                               .title = Text{name},
                               .trail = forward(),
                               .on_tap = on_tap});
    return Page{
        .bar = {.lead = on_back ? View(BarButton{"Back", glyphs::back, on_back}) : View(),
                .title = Heading{title, on_back ? type::headline : type::page_title}},
        .children = {Gap{35}, Group{rows}},
    };
}

}  // namespace

Picture draw_sheets(Look look) {
    const std::string nodes = look.say("Nodes", "节点"), tokyo = look.say("Tokyo", "东京"),
                      seoul = look.say("Seoul", "首尔"), london = look.say("London", "伦敦"),
                      first = tokyo + " 01";
    const auto window = [=](std::function<void()> open) -> View {
        // Made once for each window and shared with the builder, so that what has been opened is
        // still there when the builder runs again. Made inside the builder, it would start empty
        // on each run.
        const auto floats = std::make_shared<Floats>();
        const View page = page_of(nodes, {tokyo, seoul, london}, open);
        return [floats, page] { return floats->over(page); };
    };
    // A list that leads to another one, both in the sheet.
    const auto sheet = [=](SheetKind kind) {
        return window([=] {
            // Built when the row is tapped, not along with the window. Its own row leads nowhere.
            const View second = page_of(first, {"203.0.113.24"}, [] {}, [] { leave_sheet_page(); });
            // Uses the same kind as the first call, as the second page is to come within the sheet
            // that is already open.
            const auto go_on = [=] { open_sheet(kind, second); };
            open_sheet(kind, page_of(tokyo, {first, tokyo + " 02", tokyo + " 03"}, go_on,
                                     [] { leave_sheet_page(); }));
        });
    };
    const auto container = [=] {
        return window([=] {
            // The Floating is looked up when Back is tapped. It can't be done earlier, because the
            // page is made before the container that will hold it.
            const auto close = [] { above<Floating>().close(); };
            open_container(page_of(tokyo, {first, tokyo + " 02"}, [] {}, close));
        });
    };
    const auto then = [](Act first, Act second) -> Act {
        // The first act ends, with its wait, before the second begins: then(tap(tokyo, 0.08),
        // tap("Back", 0)) taps Back 0.08 seconds after the row.
        return [=](Stage& stage) { first(stage), second(stage); };
    };
    // Each pull takes half a second, so the distance sets the speed: 90 across is 180 a second,
    // 200 is 400. With `release` false the page is still held when the picture is taken.
    const auto pull = [](Point from, Point by, bool release, double later) -> Act {
        return [=](Stage& stage) {
            stage.drag(from, by, 0.5, release);
            stage.wait(later);
        };
    };
    // open and go_on wait a second after their last tap, for pictures at rest. opens and goes_on
    // don't wait after it, so that film counts its frames from that tap; goes_on still lets the
    // sheet settle before the second one.
    const Act open = tap(tokyo), opens = tap(tokyo, 0), go_on = then(open, tap(first)),
              goes_on = then(open, tap(first, 0));
    const Size wide{840, 300}, narrow{300, 400};
    const auto filmed = [&](Size size, const std::function<View()>& make, Act act,
                            std::vector<int> frames) {
        // Calls `make` for each frame, so each picture has a window with its own Floats. The act
        // must not be empty, as film calls it in any case.
        return film([=] -> Specimen { return {"", size, make(), act}; }, std::move(frames));
    };
    // These are functions rather than views: each call gives a fresh window in which nothing has
    // been opened.
    const auto side = [&] { return sheet(SheetKind::side); };
    const auto bottom = [&] { return sheet(SheetKind::bottom); };
    const auto form = [&] { return sheet(SheetKind::form); };
    // In the films of going back, the frames count from the tap on Back. The container has had a
    // full second to open in the one, but only 0.08 seconds in the other, which catches it on its
    // way.
    return draw_sheet(
        look, 1800,
        {{
            {"Side sheet",
             {{"open", wide, side(), open}, {"its second page", wide, side(), go_on}}},
            {"It comes, and is pulled out",
             {{"50 ms", wide, side(), tap(tokyo, 0.05)},
              {"pulled", wide, side(), then(open, pull({600, 200}, {120, 0}, false, 0))}}},
            {"Bottom sheet, as high as its page",
             {{"open", narrow, bottom(), open},
              {"its second page", narrow, bottom(), go_on},
              {"pulled down", narrow, bottom(), then(open, pull({150, 200}, {0, 60}, false, 0))}}},
            {"It comes", filmed(narrow, bottom, opens, {1, 3, 6, 10})},
            {"Another page comes in it", filmed(narrow, bottom, goes_on, {1, 3, 6, 10})},
            {"Form sheet",
             {{"open", narrow, form(), open}, {"its second page", narrow, form(), go_on}}},
            {"A page grows out of a row", filmed(narrow, container, opens, {0, 2, 4, 7, 12, 40})},
            {"It goes back",
             filmed(narrow, container, then(open, tap("Back", 0)), {0, 2, 4, 7, 12})},
            {"It is called back half way",
             filmed(narrow, container, then(tap(tokyo, 0.08), tap("Back", 0)), {0, 2, 4, 7, 12})},
            {"It is pulled, let go, and thrown back",
             {{"pulled", narrow, container(), then(open, pull({60, 200}, {90, 10}, false, 0.3))},
              {"down", narrow, container(), then(open, pull({60, 100}, {5, 90}, false, 0.3))},
              {"let go", narrow, container(), then(open, pull({60, 200}, {90, 10}, true, 0.08))},
              {"thrown", narrow, container(), then(open, pull({60, 200}, {200, 10}, true, 0.08))},
              {"later", narrow, container(), then(open, pull({60, 200}, {200, 10}, true, 0.2))}}},
        }});
}

}  // namespace torvale
