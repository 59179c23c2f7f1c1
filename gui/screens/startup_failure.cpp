#include "screens/startup_failure.h"

#include "kit/color/scheme.h"
#include "kit/controls/button.h"
#include "kit/floating/dialog.h"
#include "kit/glyphs/glyphs.h"
#include "kit/theme/language.h"
#include "kit/theme/themes.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/boxes/text.h"
#include "toolkit/edit/field.h"

namespace torvale {
namespace {

constexpr uint32_t kSeed = 0xCE2026;
constexpr double kWidest = 720, kSide = 32, kBar = 72;

// The way back that destroys something, beside the two that don't.
struct ClearButton {
    std::function<void()> on_tap;
    View build() const {
        const char* name = say("Clear data", "清除数据");
        return Press{.name = name,
                     .on_tap = on_tap,
                     .look = PressLook::fade,
                     .radius = 20,
                     .child = Label{name, theme().mark, 0, 20}};
    }
};

}  // namespace

View StartupFailure::view() {
    return Offer{themed(seeded_scheme(kSeed)),
                 banners_.over(floats_.over([this] { return page(); }))};
}

View StartupFailure::page() {
    const Theme& t = theme();
    const View badge = Frame{
        .width = 48,
        .height = 48,
        .color = t.calm,
        .radius = 24,
        .child = Icon{glyphs::warning, 24, t.mark},
    };
    const View box = Frame{
        .width = fill,
        .left = 16,
        .top = 12,
        .right = 16,
        .bottom = 12,
        .align = {0, 0},
        .color = t.calm,
        .radius = 12,
        .child = Field{.text = &reason_,
                       .name = say("Error details", "错误详情"),
                       .style = type::footnote,
                       .color = t.on_calm,
                       .lines = any_lines,
                       .can_change = false},
    };
    return Frame{
        .width = fill,
        .height = fill,
        .align = {0, 0},
        .color = t.page,
        .child = Stack{.children = {
            Scroll{.top = 28, .side = kSide, .bottom = kBar + 24, .widest = kWidest,
                   .children = {
                       badge, Gap{16},
                       Text{say("Startup failed", "启动失败"), type::title2.strong(700)}, Gap{6},
                       Text{say("quillmont ran into an error while starting and can't continue. "
                                "Copy the details to report the problem. If it keeps happening, "
                                "clearing the data usually lets the app start again.",
                                "quillmont 启动时出错，无法继续运行。可以复制错误详情用于反馈；"
                                "如果问题反复出现，清除数据后通常可以重新启动。"),
                            type::subheadline, t.soft, any_lines},
                       Gap{20},
                       Text{say("Error details", "错误详情"), type::footnote.strong(), t.soft},
                       Gap{6}, box}},
            actions()}},
    };
}

View StartupFailure::actions() {
    const Theme& t = theme();
    const View buttons = Frame{
        .width = fill,
        .height = kBar - 1,
        .right = kSide,
        .align = {1, 0.5},
        .color = t.page,
        .child = Row{.gap = 8,
                     .children = {ClearButton{[this] { ask_to_clear(); }},
                                  OutlinedButton{say("Copy", "复制"), [this] { copy(); }},
                                  FilledButton{say("Exit", "退出"), ways_.leave}}},
    };
    return Frame{
        .width = fill,
        .height = fill,
        .align = {0, 1},
        .child =
            Column{.children = {Frame{.width = fill, .height = 1, .color = t.line, .child = Gap{1}},
                                buttons}},
    };
}

void StartupFailure::copy() {
    ways_.copy(*reason_);
    banners_.show(say("Copied successfully", "复制成功"), BannerLevel::success);
}

void StartupFailure::ask_to_clear() {
    floats_.show(Dialog{
        .title = say("Clear data", "清除数据"),
        .text =
            say("This deletes all settings and local data, then closes the app. Open it again to "
                "start fresh.",
                "将删除所有设置和本地数据，随后关闭应用。重新打开即可从头开始。"),
        .actions = {{say("Cancel", "取消")}, {say("Confirm", "确定"), [this] { clear(); }, true}},
    });
}

void StartupFailure::clear() {
    if (const auto cleared = ways_.clear_data())
        ways_.leave();
    else
        banners_.show(say("Couldn't clear the data: ", "清除数据失败：") + cleared.error().text(),
                      BannerLevel::error);
}

}  // namespace torvale
