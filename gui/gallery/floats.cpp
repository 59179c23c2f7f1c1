/*
 * Shows what floats above a page: menus, dialogs, a tooltip and banners, both at rest and on their
 * way in and out. Menus and dialogs share a small page whose first row opens them, so an act has
 * to tap that row before there is anything to see. Banners need no tap: their act calls `show` on
 * the same object that the view draws from. The strips use acts that don't wait after the last
 * tap, while the specimens at rest let the movement run.
 */
#include "gallery/sheet.h"
#include "kit/controls/button.h"
#include "kit/controls/list.h"
#include "kit/floating/banners.h"
#include "kit/floating/dialog.h"
#include "kit/floating/menu.h"
#include "kit/glyphs/glyphs.h"

namespace torvale {

Picture draw_floats(Look look) {
    const auto act = [] {};
    const std::string name = look.say("Theme", "主题"),
                      follow = look.say("Follow system", "跟随系统"),
                      light = look.say("Light", "浅色");
    // The `true` belongs to `follow`, the same value that the row of the page shows at its end.
    const std::vector<MenuItem> themes{
        {follow, act, true}, {light, act}, {look.say("Dark", "深色"), act}};
    // Cut has an empty function where the others have `act`, so that the menu also has an entry
    // with nothing to do.
    const std::vector<MenuItem> commands{
        {look.say("Copy", "复制"), act, false, glyphs::copy},
        {look.say("Paste", "粘贴"), act, false, glyphs::paste},
        {look.say("Cut", "剪切"), {}, false, glyphs::cut},
        {look.say("Select all", "全选"), act, false, glyphs::select_all, true}};

    // Each call makes its own `Floats`, so specimens don't open things in one another. It is made
    // outside the returned lambda and shared with it: the lambda can run many times, and a new
    // `Floats` each time would forget what is open. The name "Open" isn't translated, as
    // `tap("Open")` looks for it in either language.
    const auto page = [&](std::function<void()> open) -> View {
        const auto floats = std::make_shared<Floats>();
        const View rows =
            Column{.children = {Gap{60}, Group{{ListRow{.name = "Open",
                                                        .lead = Icon{glyphs::brush},
                                                        .title = Text{name},
                                                        .trail = options(follow),
                                                        .on_tap = open,
                                                        .opens_menu = true},
                                                ListRow{.title = Text{name}, .on_tap = act}}}}};
        return [floats, rows] { return floats->over(rows); };
    };
    // `items` is captured by copy, because the menu opens at the tap, long after this call has
    // returned.
    const auto menu = [&](std::vector<MenuItem> items) {
        return page([items] { open_menu(items); });
    };
    // The `Floats` is looked up when the tap runs. `page` makes it and doesn't hand it out, so it
    // can be reached only from within the page.
    const auto dialog = [&](Dialog dialog) {
        return page([dialog] { above<Floating>().floats->show(dialog); });
    };
    // Joins two acts into one. The comma makes sure that the first is finished before the second
    // starts, which matters when the second taps something that the first has opened. Both are
    // copied into the result.
    const auto then = [](Act first, Act second) -> Act {
        return [=](Stage& stage) { first(stage), second(stage); };
    };
    // `open` is for what is seen at rest or closed again afterwards. `opens` passes 0, so that a
    // strip starts with the opening itself.
    const Act open = tap("Open"), opens = tap("Open", 0);
    const Size size{380, 280};

    const std::string log_out = look.say("Log out", "退出登录"),
                      later = look.say("Later", "以后再说");
    const Dialog destroys{
        .title = log_out,
        .text = look.say("Log out of this account? You will be disconnected and need to log in "
                         "again to connect.",
                         "要退出当前账户吗？连接将会断开，再次连接前需要重新登录。"),
        .actions = {{look.say("Cancel", "取消")}, {log_out, act, true}},
    };
    const Dialog plain{
        .title = look.say("New version 1.5.0 available", "有新版本 1.5.0"),
        .actions = {{later}, {look.say("Download", "下载"), act}},
    };
    std::string message;
    for (int line = 1; line <= 12; ++line)
        message += fmt::format("{} {}\n", look.say("A long message, line", "很长的消息"), line);
    const Dialog long_text{
        .title = look.say("What happened", "发生了什么"), .text = message, .actions = {{later}}};
    const Dialog many{
        .title = look.say("What next?", "接下来？"),
        .actions = {{look.say("Cancel", "取消")},
                    {look.say("Copy the whole message", "复制全部内容"), act},
                    {look.say("Try again", "重试"), act}},
    };

    // The view and the act share one `Banners`, which lives as long as either of them. With two
    // separate objects the banner would be shown in one and drawn from the other, and the picture
    // would stay empty.
    const auto banner = [&](std::string label, BannerLevel level, std::string text) -> Specimen {
        const auto banners = std::make_shared<Banners>();
        return {label,
                {400, 130},
                [banners] { return banners->over(Gap{0}); },
                [=](Stage& stage) {
                    banners->show(text, level);
                    stage.wait(1);
                }};
    };
    const std::string switched = look.say("Switched to Home office", "已切换到家庭办公");
    return draw_sheet(
        look, 1680,
        {{
            {"Menus",
             {{"options", size, menu(themes), open},
              {"commands", size, menu(commands), open},
              {"held, and slid along", size, menu(themes),
               [](Stage& stage) {
                   // One press without a release: it opens the menu, stays down for a second, then
                   // slides 50 down onto the entries. Both points depend on where the page puts
                   // its row and the menu.
                   stage.ui.input({Input::press, {300, 100}});
                   stage.wait(1);
                   stage.ui.input({Input::drag, {300, 150}});
                   stage.wait(0.1);
               }}}},
            {"A menu opens",
             film([&] -> Specimen { return {"", size, menu(themes), opens}; }, {1, 3, 6, 10})},
            {"and closes",
             film([&] -> Specimen { return {"", size, menu(themes), then(open, tap(light, 0))}; },
                  {1, 3, 6, 10})},
            {"Dialogs",
             {{"destroys something", size, dialog(destroys), open},
              {"plain", size, dialog(plain), open},
              {"many ways", size, dialog(many), open},
              {"a long text", size, dialog(long_text), open}}},
            {"A dialog opens",
             film([&] -> Specimen { return {"", size, dialog(plain), opens}; }, {1, 3, 6, 10})},
            {"and closes",
             film([&] -> Specimen { return {"", size, dialog(plain), then(open, tap(later, 0))}; },
                  {1, 3, 6, 10})},
            {"Tooltip",
             {{"over an icon",
               {200, 100},
               [pin = std::string(look.say("Pin window", "窗口置顶"))] {
                   // Here the `Floats` is kept in the state of the box, not in a shared pointer as
                   // in `page`. `doing.box` is read inside the lambda, since it has to be the box
                   // for which the view is being built.
                   return doing.box->state<Floats>().over(IconButton{pin, glyphs::pin, [] {}});
               },
               hover}}},
            {"Banners",
             {banner("info", BannerLevel::info, switched),
              banner("success", BannerLevel::success,
                     look.say("Updated to the latest routing modes", "路由方式已更新")),
              banner("warning", BannerLevel::warning,
                     look.say("3 unsupported entries were skipped.", "已跳过 3 个不支持的条目。")),
              banner("error", BannerLevel::error,
                     look.say("Couldn't update. Still using your current routing modes, which may "
                              "be a little older.",
                              "更新失败，将继续使用当前的路由方式。"))}},
        }});
}

}  // namespace torvale
