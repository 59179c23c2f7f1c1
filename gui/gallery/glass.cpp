/*
 * Shows the dock, menus, dialogs, banners and bar buttons as glass, at rest and in motion. Behind
 * them lies a busy pattern, without which one couldn't tell a clear pane from a plain one. An
 * `Offer` of `GlassRoom` stands above each view and reaches the controls from there, so they don't
 * have to be told one by one. What an act changes is kept in shared cells, which the view reads
 * again whenever it is rebuilt.
 */
#include <algorithm>
#include <iterator>

#include "gallery/sheet.h"
#include "kit/controls/button.h"
#include "kit/controls/list.h"
#include "kit/floating/banners.h"
#include "kit/floating/dialog.h"
#include "kit/floating/menu.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/bar_button.h"
#include "kit/pages/dock.h"

namespace torvale {
namespace {

struct Colourful {  // something to see through the panes
    View child;
    // Gives the child all the room and takes all of it as well, whatever size the child settles
    // on, so the pattern reaches the edges.
    Size layout(Box& box, Size offered) const {
        box.children[0]->layout(offered);
        return offered;
    }
    void paint(Box& box, Canvas& canvas) const {
        constexpr uint32_t colors[] = {0xCE2026, 0xF59E0B, 0x15803D, 0x0EA5E9, 0x6366F1, 0xDB2777};
        const Rect area = box.area();
        for (int i = 0; i < 40; ++i) {
            // Steps of 61 and 97, wrapped at the edges, scatter the patches without chance, so
            // each run paints the same. In an area of 260 by 100, the patch with i = 6 lies at 366
            // % 260 = 106 and 582 % 100 = 82. The area has to be at least 1 by 1, as `int` cuts
            // anything less to a zero divisor.
            const double x = (i * 61) % int(area.width), y = (i * 97) % int(area.height);
            canvas.fill({x - 24, y - 10, 48, 20}, {colors[i % 6], colors[i % 6], 0.85}, 10);
            canvas.text("Quillmont", {x - 20, y + 10, 90, 18}, type::footnote, theme().text);
        }
        // Comes after the pattern, because the panes have to lie over it.
        box.paint_children(canvas);
    }
};

}  // namespace

Picture draw_glass(Look look) {
    const auto act = [] {};
    const std::string light = look.say("Light", "浅色"), later = look.say("Later", "以后再说"),
                      theme = look.say("Theme", "主题"), settings = look.say("Settings", "设置");
    // The frame fills the room, so that the view inside can be placed in it while the pattern
    // covers the whole specimen.
    const auto on_glass = [](View view) -> View {
        return Offer{GlassRoom{true},
                     Colourful{Frame{.width = fill, .height = fill, .child = std::move(view)}}};
    };
    const std::vector<Dock::Item> items{{look.say("Home", "主页"), glyphs::dashboard},
                                        {settings, glyphs::gear}};
    // `**place` goes through the shared pointer and then reads the cell. The dock writes its
    // choice into the same cell, so a slide really moves the selection.
    const auto dock = [&](size_t selected) {
        const auto place = std::make_shared<Cell<size_t>>(selected);
        return on_glass(
            [place, items] { return Dock{items, **place, [place](size_t to) { *place = to; }}; });
    };
    // Like the page of the other floats, but with a single row, 30 below the top. `open` is moved
    // into the row, and the `Floats` stays with the view.
    const auto page = [&](std::function<void()> open) {
        const auto floats = std::make_shared<Floats>();
        const View row = ListRow{.name = "Open",
                                 .title = Text{theme},
                                 .trail = options(look.say("Follow system", "跟随系统")),
                                 .on_tap = std::move(open)};
        return on_glass([floats, row] {
            return floats->over(
                Frame{.width = fill, .height = fill, .top = 30, .align = {0, 0}, .child = row});
        });
    };
    const auto menu = [&] {
        return page([=] { open_menu({{theme, act, true}, {light, act}, {settings, act}}); });
    };
    const auto dialog = [&] {
        return page([=] {
            above<Floating>().floats->show(
                Dialog{.title = theme, .text = settings, .actions = {{later}, {light, act}}});
        });
    };
    // The pattern is inside `over` here, not around it as in `on_glass`, so that the banner floats
    // above it. The strip passes 0 seconds to catch the banner as it arrives.
    const auto banner = [&](BannerLevel level, double seconds = 1) -> Specimen {
        const auto banners = std::make_shared<Banners>();
        return {"banner",
                {360, 130},
                Offer{GlassRoom{true}, [banners] { return banners->over(Colourful{Gap{0}}); }},
                [=](Stage& stage) {
                    banners->show(settings, level);
                    stage.wait(seconds);
                }};
    };
    // `to` is a distance, not a place: `slide(98, 43, false, 0)` goes from 98 to 141, and a
    // distance of 0 is a mere press. Without `release` the dock stays held. `later` is a time here
    // and hides the text of that name.
    const auto slide = [](double from, double to, bool release, double later) -> Act {
        return [=](Stage& stage) {
            stage.drag({from, 61}, {to, 0}, 0.15, release);
            stage.wait(later);
        };
    };
    // This switch really changes: the deed flips the cell and the view reads it again. A deed that
    // did nothing would leave `is_on` at false after the tap.
    const auto switch_on_glass = [&] {
        const auto is_on = std::make_shared<Cell<bool>>(false);
        return on_glass([is_on] { return alone(Switch{**is_on, [is_on] { *is_on = !**is_on; }}); });
    };
    const Size bar{260, 100}, window{360, 280}, small{90, 60};
    return draw_sheet(
        look, 1560,
        {{
            {"Dock",
             {{"at rest", bar, dock(0)},
              {"pressed", bar, dock(0), slide(98, 0, false, 0.6)},
              {"half way", bar, dock(0), slide(98, 43, false, 0)},
              {"thrown", bar, dock(0), slide(98, 60, true, 0.05)}}},
            {"Menu", {{"open", window, menu(), tap("Open")}}},
            {"It opens",
             film([&] -> Specimen { return {"", window, menu(), tap("Open", 0)}; }, {1, 3, 6, 10})},
            {"and closes", film(
                               [&] -> Specimen {
                                   return {"", window, menu(), [=](Stage& stage) {
                                               tap("Open")(stage), tap(light, 0)(stage);
                                           }};
                               },
                               {1, 3, 6, 10, 18})},
            {"A dialog comes",
             film([&] -> Specimen { return {"", window, dialog(), tap("Open", 0)}; },
                  {1, 3, 6, 10})},
            {"and goes", film(
                             [&] -> Specimen {
                                 return {"", window, dialog(), [=](Stage& stage) {
                                             tap("Open")(stage), tap(later, 0)(stage);
                                         }};
                             },
                             {1, 3, 6, 10})},
            {"A banner comes", film([&] { return banner(BannerLevel::info, 0); }, {1, 6, 12, 20})},
            {"A button is pressed and let go, a switch goes on its way",
             [&] {
                 // The lambda is called on the spot, as joining two strips takes statements and
                 // the list wants a value. The frames of the button come first, those of the
                 // switch are moved in behind them.
                 auto strip = film(
                     [&] -> Specimen {
                         return {"", small, on_glass(BarButton{"Back", glyphs::back, act}),
                                 tap("Back", 0)};
                     },
                     {1, 4, 8, 14});
                 std::ranges::move(film(
                                       [&] -> Specimen {
                                           return {"", small, switch_on_glass(), tap("Switch", 0)};
                                       },
                                       {1, 4, 8, 14}),
                                   std::back_inserter(strip));
                 return strip;
             }()},
            {"Dialog, banners, and controls",
             {{"dialog", window, dialog(), tap("Open")},
              banner(BannerLevel::info),
              banner(BannerLevel::warning),
              {"button", {90, 60}, on_glass(BarButton{"Back", glyphs::back, act})},
              {"in a colour", {90, 60}, on_glass(BarDeed{later, act})},
              {"disabled", {90, 60}, on_glass(BarDeed{later})},
              {"switch, held",
               {90, 60},
               on_glass(alone(Switch{true, act})),
               [](Stage& stage) {
                   // The point has to lie on the switch. There is no release, so it is still held
                   // after the wait.
                   stage.ui.input({Input::press, {57, 42}});
                   stage.wait(1);
               }}}},
        }});
}

}  // namespace torvale
