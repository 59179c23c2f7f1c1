/*
 * Turns the kit's glyphs and controls into two pictures, each a sheet of small labelled specimens.
 * A specimen joins a label, a size, a view and sometimes an act, which plays input on a `Stage` to
 * bring the view into a state such as hover or press. Local lambdas make the specimens that differ
 * in just a few values, so a state is described once and used for many controls. Everything is
 * gathered first and handed to `draw_sheet` in one call, together with the look.
 */
#include "gallery/sheet.h"
#include "kit/controls/activity.h"
#include "kit/controls/button.h"
#include "kit/controls/list.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/bar_button.h"

namespace torvale {

Picture draw_glyphs(Look look) {
    using namespace glyphs;
    // A glyph has to be entered here by hand to appear on the sheet. The string beside it becomes
    // the label of its specimen, and the order here is the order in which the specimens are handed
    // over.
    const std::vector<std::pair<const char*, Glyph>> all{{"dashboard", dashboard},
                                                         {"gear", gear},
                                                         {"power", power},
                                                         {"refresh", refresh},
                                                         {"check", check},
                                                         {"chevron", chevron},
                                                         {"up_down", up_down},
                                                         {"back", back},
                                                         {"cross", cross},
                                                         {"more", more},
                                                         {"more_upright", more_upright},
                                                         {"routing", routing},
                                                         {"language", language},
                                                         {"brush", brush},
                                                         {"info", info},
                                                         {"warning", warning},
                                                         {"pin", pin},
                                                         {"eye", eye},
                                                         {"crossed_eye", crossed_eye},
                                                         {"open_outside", open_outside},
                                                         {"no_connection", no_connection},
                                                         {"padlock", padlock},
                                                         {"left_right", left_right},
                                                         {"cut", cut},
                                                         {"copy", copy},
                                                         {"paste", paste},
                                                         {"select_all", select_all}};
    std::vector<Specimen> specimens;
    for (const auto& [name, glyph] : all) {
        std::vector<View> fills;
        // One icon for each step of the fill, from outline to solid, so that a glyph which breaks
        // somewhere between the two ends shows it.
        for (const double fill : {0.0, 0.25, 0.5, 0.75, 1.0})
            fills.push_back(Icon{glyph, 36, Theme().text, fill});
        // Five icons of 36 with four gaps of 6 need 5 * 36 + 4 * 6 = 204, which fits the width of
        // 210. Another step of the fill would need 246, so the width has to grow with the list
        // above.
        specimens.push_back({name, {210, 36}, Row{.gap = 6, .children = fills}});
    }
    // The nested braces make one group with one section in it, which holds all the glyphs.
    return draw_sheet(look, 980, {{{"Icons, from outlined to filled", specimens}}});
}

Picture draw_controls(Look look) {
    // Does nothing, but it is a callable and not an empty function, and that is what tells an
    // enabled control from a disabled one below.
    const auto act = [] {};
    const std::string download = look.say("Download", "下载"), about = look.say("About", "关于");
    // Makes the same five specimens for whatever button the caller builds. `button` is called anew
    // for each of them, and takes the deed as its argument: the first four get `act`, the last an
    // empty `std::function`, which stands for disabled. As these are two different types, the
    // callers' lambdas take `auto tap`. With a width of 60 the result is five specimens of 60 by
    // 44.
    const auto states = [&](double width, auto button) -> std::vector<Specimen> {
        const Size size{width, 44};
        return {{"idle", size, button(act)},
                {"hover", size, button(act), hover},
                {"pressed", size, button(act), press},
                {"focus", size, button(act), focus},
                {"disabled", size, button(std::function<void()>())}};
    };
    // The deed given to the switch is `act`, which changes nothing, so `on` stays what the caller
    // asked for even when `use` presses or drags the switch.
    const auto toggle = [&](std::string label, bool on, Act use = {}) -> Specimen {
        return {label, {60, 32}, alone(Switch{on, act}), use};
    };
    // Fills in what the rows have in common. The name and the deed are overwritten whatever the
    // caller has set, while the title is set only if there is none: `with_icon` comes out titled
    // `about`, and the row of the theme keeps its own title. The row is taken by value, so
    // `with_icon` itself stays unchanged from one call to the next.
    const auto row = [&](std::string label, ListRow row, Act use = {}) -> Specimen {
        row.name = about;
        row.on_tap = act;
        if (!row.title) row.title = Text{about};
        return {label, {300, 53}, row, use};
    };
    const ListRow with_icon{.lead = Icon{glyphs::info}, .trail = forward()};
    // The scheme comes from a fixed seed, so the badges don't depend on `look`. `auto` copies them
    // out of the temporary scheme, which is gone after this line.
    const auto badges = branded(seeded_scheme(0xCE2026)).badges;
    // `i` picks the colours from `badges`. The sheet uses 0 to 3, so the scheme has to supply at
    // least four.
    const auto badge = [&](std::string label, Glyph glyph, size_t i) -> Specimen {
        return {label, {60, 30}, Badge{glyph, badges[i]}};
    };
    // Marks the chosen row at its end. It goes together with `.selected`, which is set separately.
    const View mark = Icon{glyphs::check, 20, Theme().mark};
    const Text detail{look.say("500 Mbps · 203.0.113.24", "500 Mbps · 203.0.113.24"),
                      type::subheadline, Theme().soft};
    // The outer list holds two groups: the first has the buttons, switches, badges and activity,
    // the second the list rows, alone and in a group.
    return draw_sheet(
        look, 1580,
        {
            {
                {"Filled button",
                 states(122, [&](auto tap) { return FilledButton{download, tap}; })},
                {"Outlined button",
                 states(122, [&](auto tap) { return OutlinedButton{download, tap}; })},
                {"Text button", states(122, [&](auto tap) { return TextButton{download, tap}; })},
                {"Icon button",
                 states(60, [&](auto tap) { return IconButton{"Refresh", glyphs::refresh, tap}; })},
                {"Button of a bar",
                 states(60, [&](auto tap) { return BarButton{"Back", glyphs::back, tap}; })},
                {"Switch",
                 {toggle("off", false), toggle("on", true), toggle("off, held", false, press),
                  toggle("on, held", true, press), toggle("focus", true, focus)}},
                {"A switch goes on its way", film(
                                                 [&] {
                                                     // The strip is given a function that makes the
                                                     // specimen, not a finished one. The act captures
                                                     // nothing, so it can be copied and run later without
                                                     // regard to the variables here.
                                                     return toggle("", false, [](Stage& stage) {
                                                         // Starts on the switch and goes 14 to the right
                                                         // without moving up or down. The deed leaves `on` at
                                                         // false, so nothing outside the switch answers the
                                                         // drag.
                                                         stage.drag({30, 28}, {14, 0}, 0.1);
                                                     });
                                                 },
                                                 {0, 2, 4, 8, 12, 20})},
                {"Badges",
                 {badge("connection", glyphs::power, 0), badge("data", glyphs::cut, 1),
                  badge("settings", glyphs::gear, 2), badge("system", glyphs::info, 3)}},
                {"Activity",
                 {{"24", {60, 24}, Activity{24}},
                  {"18", {60, 24}, Activity{}},
                  {"loading bar",
                   {180, 3},
                   LoadingBar{true},
                   [](Stage& stage) { stage.wait(0.9); }}}},
            },
            {
                {"List row",
                 {
                     row("idle", with_icon),
                     row("hover", with_icon, hover),
                     row("pressed", with_icon, press),
                     row("focus", with_icon, focus),
                     row("selected", {.title = Text{look.say("Local sites direct", "本地网站直连")},
                                      .trail = mark,
                                      .selected = true}),
                     row("busy", {.trail = Activity{}}),
                     row("options", {.lead = Icon{glyphs::brush},
                                     .title = Text{look.say("Theme", "主题")},
                                     .trail = options(look.say("Dark", "深色"))}),
                     row("a long end",
                         {.lead = Icon{glyphs::routing},
                          .title = Text{look.say("Routing", "路由方式")},
                          .trail = forward(Text{look.say("Everything else through the VPN",
                                                         "其余流量全部走代理线路，包括系统更新"),
                                                type::footnote, Theme().soft})}),
                 }},
                {"In a group",
                 {{"the second one is pressed",
                   {300, 181},
                   Column{.children = {Group{{ListRow{.title = Text{about}, .on_tap = act},
                                              ListRow{.name = "Pressed",
                                                      .lead = Icon{glyphs::info},
                                                      .title = Text{about},
                                                      .on_tap = act},
                                              ListRow{.lead = Emoji{"🇯🇵"},
                                                      .title = Text{"Tokyo 01"},
                                                      .subtitle = detail,
                                                      .trail = forward(),
                                                      .on_tap = act}}}}},
                   [](Stage& stage) {
                       // The point has to fall on the second of the three rows, about half way
                       // down the height of 181. If the rows change their heights, it has to move
                       // with them. No release follows, so the row is still held when the wait is
                       // over.
                       stage.ui.input({Input::press, {50, 90}});
                       stage.wait(1);
                   }}}},
            },
        });
}

}  // namespace torvale
