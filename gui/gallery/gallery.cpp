#include "gallery/gallery.h"

#include <algorithm>
#include <functional>

#include "kit/controls/activity.h"
#include "kit/controls/button.h"
#include "kit/controls/list.h"
#include "kit/controls/switch.h"
#include "kit/floating/dialog.h"
#include "kit/floating/menu.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/dock.h"
#include "kit/pages/page.h"
#include "kit/pages/sidebar.h"
#include "toolkit/boxes/roaming.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

using Act = std::function<void(Stage&)>;

struct Specimen {
    std::string label;
    Size size;  // room for it
    View view;
    Act act = {};  // what a user does with it before the picture is taken
};

struct Section {
    std::string title;
    std::vector<Specimen> specimens;
};

constexpr double kRoom = 12;  // around each one, for its shadow and its ring

void press(Stage& stage) {
    stage.ui.input({Input::press, {kRoom + 20, kRoom + 16}});
    stage.wait(1);
}

void focus(Stage& stage) {
    stage.ui.input({.kind = Input::key, .text = "Tab"});
    stage.wait(1);
}

// Each specimen is a window of its own, used as any other.
Picture draw(Look look, double width, const std::vector<std::vector<Section>>& columns) {
    const Theme theme;
    const Cell<bool> dark = look.dark;
    const double column = width / double(columns.size());
    std::vector<std::function<void(Canvas&)>> parts;
    const auto write = [&](std::string text, Rect area, TextStyle style) {
        parts.push_back([=](Canvas& canvas) { canvas.text(text, area, style, theme.soft); });
    };
    double height = 0;
    for (double left = 24; const auto& sections : columns) {
        double y = 24;
        for (const auto& [title, specimens] : sections) {
            write(title, {left, y, column, 18}, type::footnote.strong());
            y += 26;
            double x = left, lowest = 0;
            for (const auto& [label, size, view, act] : specimens) {
                if (x + size.width > left + column - 24)
                    x = left, y += std::exchange(lowest, 0) + 30;
                const View with_room = Frame{
                    .width = fill,
                    .height = fill,
                    .left = kRoom,
                    .top = kRoom,
                    .right = kRoom,
                    .bottom = kRoom,
                    .align = {},
                    .color = theme.page,
                    .child = view,
                };
                Stage stage(Shade{&dark, with_room},
                            {size.width + 2 * kRoom, size.height + 2 * kRoom}, look.scale);
                if (act) act(stage);
                parts.push_back([shown = stage.shown, at = Point{x - kRoom, y - kRoom}](
                                    Canvas& canvas) { canvas.picture(shown, at); });
                write(label, {x, y + size.height + 6, size.width + 8, 13}, {11, 13});
                x += size.width + 12, lowest = std::max(lowest, size.height);
            }
            y += lowest + 42;
        }
        left += column, height = std::max(height, y);
    }
    Picture picture;
    picture.record({width, height}, look.scale, [&](Canvas& canvas) {
        canvas.dark = look.dark;
        canvas.fill({0, 0, width, height}, theme.page);
        for (const auto& part : parts)
            part(canvas);
    });
    return picture;
}

Picture draw_glyphs(Look look) {
    const struct {
        const char* name;
        Glyph glyph;
    } all[] = {{"dashboard", glyphs::dashboard},
               {"gear", glyphs::gear},
               {"power", glyphs::power},
               {"refresh", glyphs::refresh},
               {"check", glyphs::check},
               {"chevron", glyphs::chevron},
               {"up_down", glyphs::up_down},
               {"back", glyphs::back},
               {"cross", glyphs::cross},
               {"more", glyphs::more},
               {"more_upright", glyphs::more_upright},
               {"routing", glyphs::routing},
               {"language", glyphs::language},
               {"brush", glyphs::brush},
               {"info", glyphs::info},
               {"warning", glyphs::warning},
               {"pin", glyphs::pin},
               {"eye", glyphs::eye},
               {"crossed_eye", glyphs::crossed_eye},
               {"open_outside", glyphs::open_outside},
               {"no_connection", glyphs::no_connection},
               {"padlock", glyphs::padlock},
               {"left_right", glyphs::left_right},
               {"cut", glyphs::cut},
               {"copy", glyphs::copy},
               {"paste", glyphs::paste},
               {"select_all", glyphs::select_all}};
    std::vector<Specimen> specimens;
    for (const auto& [name, glyph] : all) {
        std::vector<View> fills;
        for (const double fill : {0., .25, .5, .75, 1.})
            fills.push_back(Icon{glyph, 36, theme().text, fill});
        specimens.push_back({name, {210, 36}, Row{.gap = 6, .children = fills}});
    }
    return draw(look, 960, {{{"Icons, from outlined to filled", specimens}}});
}

Picture draw_controls(Look look) {
    const auto text = [&](const char* english, const char* chinese) {
        return look.chinese ? chinese : english;
    };
    const auto act = [] {};
    const std::string download = text("Download", "下载"), about = text("About", "关于");
    const auto states = [&](double width, auto button) -> std::vector<Specimen> {
        const Size size{width, 44};
        return {{"idle", size, button(act)},
                {"pressed", size, button(act), press},
                {"focus", size, button(act), focus},
                {"disabled", size, button(std::function<void()>())}};
    };
    const auto row = [&](std::string label, ListRow row, Act use = {}) -> Specimen {
        row.name = about;
        row.on_tap = act;
        if (!row.title) row.title = Text{about};
        return {label, {300, 53}, row, use};
    };
    const View info = Icon{glyphs::info};
    return draw(
        look, 1340,
        {
            {{"Filled button", states(124, [&](auto tap) { return FilledButton{download, tap}; })},
             {"Outlined button",
              states(124, [&](auto tap) { return OutlinedButton{download, tap}; })},
             {"Text button", states(124, [&](auto tap) { return TextButton{download, tap}; })},
             {"Icon button",
              states(60, [&](auto tap) { return IconButton{"Refresh", glyphs::refresh, tap}; })},
             {"Round button",
              states(60, [&](auto tap) { return RoundButton{"Back", glyphs::back, tap}; })},
             {"Switch",
              {{"off", {60, 32}, Switch{"Off", false, act}},
               {"on", {60, 32}, Switch{"On", true, act}},
               {"off, pressed", {60, 32}, Switch{"Off", false, act}, press},
               {"on, pressed", {60, 32}, Switch{"On", true, act}, press},
               {"focus", {60, 32}, Switch{"On", true, act}, focus}}},
             {"Activity",
              {{"24", {60, 24}, Activity{24}},
               {"18", {60, 24}, Activity{}},
               {"loading bar", {180, 3}, LoadingBar{true}}}}},
            {{"List row",
              {
                  row("idle", {.lead = info, .trail = forward()}),
                  row("pressed", {.lead = info, .trail = forward()}, press),
                  row("focus", {.lead = info, .trail = forward()}, focus),
                  row("selected", {.title = Text{text("Local sites direct", "本地网站直连")},
                                   .trail = Icon{glyphs::check, 20, theme().mark},
                                   .selected = true}),
                  row("busy", {.trail = Activity{}}),
                  row("options", {.lead = Icon{glyphs::brush},
                                  .title = Text{text("Theme", "主题")},
                                  .trail = options(text("Dark", "深色"))}),
              }}},
        });
}

Picture draw_dock(Look look) {
    const auto text = [&](const char* english, const char* chinese) {
        return look.chinese ? chinese : english;
    };
    const std::vector<Dock::Item> items{{text("Home", "主页"), glyphs::dashboard},
                                        {text("Settings", "设置"), glyphs::gear}};
    const auto dock = [&](size_t selected) -> View {
        const auto place = std::make_shared<Cell<size_t>>(selected);
        return [place, items] {
            return Dock{.items = items, .selected = **place, .on_select = [place](size_t to) {
                            *place = to;
                        }};
        };
    };
    const Size size{236, 94};
    const auto slide = [](double to) {
        return [to](Stage& stage) { stage.drag({79, 55}, {to, 0}, 0.3, false); };
    };
    std::vector<Specimen> travels;
    for (const int frame : {0, 3, 6, 9, 12, 18, 24, 36})
        travels.push_back(
            {fmt::format("{} ms", frame * 1000 / 60), size, dock(0), [frame](Stage& stage) {
                 const Point at{174, 55};
                 stage.ui.input({Input::press, at});
                 stage.ui.input({Input::release, at});
                 stage.wait(frame / 60.0);
             }});
    return draw(look, 1020,
                {{{"Dock",
                   {{"at rest", size, dock(0)},
                    {"the other", size, dock(1)},
                    {"focus", size, dock(0), focus},
                    {"pressed", size, dock(1), slide(0)},
                    {"half way", size, dock(0), slide(43)},
                    {"beyond its end", size, dock(0), slide(220)}}},
                  {"Tapped", travels}}});
}

// A whole page as a screen would write it.
Picture draw_page(Look look) {
    const auto text = [&](const char* english, const char* chinese) {
        return look.chinese ? chinese : english;
    };
    const auto act = [] {};
    const auto row = [&](const Glyph& glyph, const char* title, View trail = {}) {
        return ListRow{.name = title,
                       .lead = Icon{glyph},
                       .title = Text{title},
                       .trail = trail,
                       .on_tap = act};
    };
    const Color red = Theme().mark;
    const View page = Page{
        .bar = {.title = Text{text("Settings", "设置"), type::page_title}},
        .children =
            {
                SectionTitle{text("Account", "账户")},
                Group{{row(glyphs::info, "ada.lin@example.com"),
                       row(glyphs::open_outside, text("Dashboard", "控制台"))}},
                SectionTitle{text("General", "通用")},
                Group{{row(glyphs::language, text("Language", "语言"),
                           options(text("English", "中文"))),
                       row(glyphs::brush, text("Theme", "主题"),
                           options(text("Follow system", "跟随系统"))),
                       row(glyphs::power, text("Launch at startup", "开机自启"),
                           Switch{"Launch", true, act}),
                       row(glyphs::refresh, text("Check for updates", "检查更新"),
                           Text{text("You're up to date", "已是最新版本"), type::footnote,
                                Theme().soft}),
                       row(glyphs::info, text("About", "关于"), forward())}},
                Gap{35},
                ListRow{.name = "Log out",
                        .lead = Icon{glyphs::padlock, 24, red},
                        .title = Text{text("Log out", "退出登录"), type::body, red},
                        .on_tap = act},
            },
    };
    const View dock = Dock{.items = {{text("Home", "主页"), glyphs::dashboard},
                                     {text("Settings", "设置"), glyphs::gear}},
                           .selected = 1,
                           .on_select = [](size_t) {}};
    const View screen = Stack{.children = {page, Frame{.width = fill,
                                                       .height = fill,
                                                       .bottom = Dock::above_edge,
                                                       .align = {0.5, 1},
                                                       .child = dock}}};
    const Cell<bool> dark = look.dark;
    return Stage(Shade{&dark, screen}, {420, 741}, look.scale).shown;
}

Picture draw_sidebar(Look look) {
    const auto text = [&](const char* english, const char* chinese) {
        return look.chinese ? chinese : english;
    };
    const std::vector<Dock::Item> items{{text("Home", "主页"), glyphs::dashboard},
                                        {text("Settings", "设置"), glyphs::gear}};
    const std::string title = text("Settings", "设置"), about = text("About", "关于");
    const auto sidebar = [&](bool open) -> View {
        const auto place = std::make_shared<Cell<size_t>>(1);
        const auto is_open = std::make_shared<Cell<bool>>(open);
        const View page = Page{.bar = {.title = Text{title, type::page_title}},
                               .children = {SectionTitle{title}, ListRow{.title = Text{about}}}};
        return [=] {
            return Sidebar{.items = items,
                           .selected = **place,
                           .on_select = [place](size_t to) { *place = to; },
                           .open = **is_open,
                           .on_toggle = [is_open] { *is_open = !**is_open; },
                           .page = page};
        };
    };
    const auto toggle = [](double seconds) {
        return [seconds](Stage& stage) {
            stage.ui.tap("Sidebar");
            stage.wait(seconds);
        };
    };
    const auto choose = [&](double seconds) {
        return [name = items[0].name, seconds](Stage& stage) {
            stage.ui.tap(name);
            stage.wait(seconds);
        };
    };
    const Size roomy{880, 170}, narrow{640, 170};
    return draw(look, 1840,
                {{{"Sidebar of a roomy window",
                   {{"open", roomy, sidebar(true)},
                    {"closed", roomy, sidebar(false)},
                    {"closes", roomy, sidebar(true), toggle(0.08)},
                    {"another place", roomy, sidebar(true), choose(0.1)}}},
                  {"of a narrower one",
                   {{"closed", narrow, sidebar(true)},
                    {"open over the page", narrow, sidebar(true), toggle(1)}}}}});
}

Picture draw_floats(Look look) {
    const auto text = [&](const char* english, const char* chinese) {
        return look.chinese ? chinese : english;
    };
    const auto act = [] {};
    const std::string follow = text("Follow system", "跟随系统"),
                      theme_name = text("Theme", "主题");
    const std::vector<MenuItem> options{
        {follow, act, true}, {text("Light", "浅色"), act}, {text("Dark", "深色"), act}};
    const std::vector<MenuItem> editing{
        {text("Copy", "复制"), act, false, glyphs::copy},
        {text("Paste", "粘贴"), act, false, glyphs::paste},
        {text("Cut", "剪切"), nullptr, false, glyphs::cut},
        {text("Select all", "全选"), act, false, glyphs::select_all, true}};
    const auto page = [&](std::function<void()> open) -> View {
        const auto floats = std::make_shared<Floats>();
        const View row = ListRow{.name = "Open",
                                 .lead = Icon{glyphs::brush},
                                 .title = Text{theme_name},
                                 .trail = ::torvale::options(follow),
                                 .on_tap = open};
        const View rows =
            Group{{row, ListRow{.name = "Other", .title = Text{theme_name}, .on_tap = act}}};
        return [floats, rows] { return floats->over(Column{.children = {Gap{60}, rows}}); };
    };
    const auto menu = [&](std::vector<MenuItem> items) {
        return page([items] { open_menu(items); });
    };
    const auto dialog = [&](Dialog dialog) {
        return page([dialog] { above<Floating>().floats->show(dialog); });
    };
    const auto open = [](double seconds) {
        return [seconds](Stage& stage) {
            stage.ui.tap("Open");
            stage.wait(seconds);
        };
    };
    const auto close = [](std::string name, double seconds) {
        return [=](Stage& stage) {
            stage.ui.tap("Open");
            stage.wait(1);
            stage.ui.tap(name);
            stage.wait(seconds);
        };
    };
    const Size size{380, 250};
    const Dialog log_out{
        .title = text("Log out", "退出登录"),
        .text = text("Log out of this account?", "退出当前账户？"),
        .actions = {{text("Cancel", "取消")}, {text("Log out", "退出登录"), act, true}}};
    const Dialog update{.title = text("New version 1.5.0 available", "有新版本 1.5.0"),
                        .actions = {{text("Later", "以后再说")}, {text("Download", "下载"), act}}};
    std::vector<Specimen> opening, closing;
    for (const int frame : {1, 3, 6, 10}) {
        opening.push_back(
            {fmt::format("{} ms", frame * 1000 / 60), size, menu(options), open(frame / 60.)});
        closing.push_back({fmt::format("{} ms", frame * 1000 / 60), size, menu(options),
                           close(text("Light", "浅色"), frame / 60.)});
    }
    return draw(
        look, 1640,
        {{{"Menus",
           {{"options", size, menu(options), open(1)}, {"commands", size, menu(editing), open(1)}}},
          {"A menu opens", opening},
          {"and closes", closing},
          {"Dialogs",
           {{"destroys something", size, dialog(log_out), open(1)},
            {"plain", size, dialog(update), open(1)},
            {"opens", size, dialog(update), open(0.1)},
            {"closes", size, dialog(update), close(text("Later", "以后再说"), 0.1)}}}}});
}

}  // namespace

const std::vector<Sheet>& gallery() {
    static const std::vector<Sheet> sheets{{"glyphs", draw_glyphs},   {"controls", draw_controls},
                                           {"dock", draw_dock},       {"page", draw_page},
                                           {"sidebar", draw_sidebar}, {"floats", draw_floats}};
    return sheets;
}

}  // namespace torvale
