#include "main/program.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>

#include "async/race.h"
#include "desktop/bus.h"
#include "kit/controls/button.h"
#include "link/direct_launcher.h"
#include "log/log.h"
#include "platform/signals.h"
#include "screens/logo.h"
#include "screens/window_bar.h"
#include "texts/texts.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr Size kSize{420, 720}, kLeastSize{360, 600};
constexpr auto kExitLimit = 3s;

std::string own_folder() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

std::shared_ptr<Bus> open_bus() {
    auto bus = Bus::open();
    if (bus) return *std::move(bus);
    log_info("{}", bus.error().text());
    return nullptr;
}

TrayIcon tray_icon() {
    constexpr int kIconSize = 48;
    Picture picture;
    picture.record({kIconSize, kIconSize}, 1, [](Canvas& canvas) {
        draw_mark(canvas, {0, 0, kIconSize, kIconSize}, kBrandColor);
    });
    return {kIconSize, picture.bytes()};
}

}  // namespace

Program::Program(TaskScope scope, Parts parts)
    : scope_(std::move(scope)),
      instance_(std::move(parts.instance)),
      bus_(open_bus()),
      mind_({.scope = scope_,
             .home = std::move(parts.home),
             .preferences = std::move(parts.preferences),
             .bus = bus_,
             .folder = own_folder(),
             .show_window = [this] { show(); }}),
      ui_([this] { return when(*has_window_, [this] { return view(); }); }),
      window_(ui_, "quillmont", kSize, {.has_frame = false}) {
    has_window_ = true;
    window_.set_least_size(kLeastSize);
    window_.on_close = [this] { close(); };
}

Task<> Program::run() {
    scope_.spawn_until_cancelled(hear_starts());
    scope_.spawn_until_cancelled(hear_signals());
    if (bus_) {
        scope_.spawn_until_cancelled(Bus::run(bus_));
        scope_.spawn_until_cancelled(stay_in_tray());
    }
    co_await leaves_.wait();

    // The user sees it gone at once, however long the core takes.
    WindowState state = *window_.state();
    state.shown = false;
    window_.set(state);
    tray_.reset();
    if (!co_await timeout(kExitLimit, mind_.close())) log_warning("the core was left running");
}

Task<> Program::hear_starts() {
    for (;;)
        show(co_await instance_->next_start());
}

Task<> Program::hear_signals() {
    Signals signals{SIGINT, SIGTERM};
    (void)co_await signals.next();
    leaves_.set();
}

Task<> Program::stay_in_tray() {
    tray_ = std::make_unique<Tray>(bus_, [this] { show(); });
    tray_->show({.title = "quillmont",
                 .icon = tray_icon(),
                 .menu = {{texts::show(), [this] { show(); }}, {}, {texts::exit(), [this] {
                                                                        leaves_.set();
                                                                    }}}});
    co_await tray_->run();
}

void Program::show(std::string activation_token) {
    if (!activation_token.empty()) setenv("XDG_ACTIVATION_TOKEN", activation_token.c_str(), 1);
    WindowState state = *window_.state();
    state.shown = true;
    state.minimized = false;
    window_.set(state);
    window_.raise();
    mind_.window_shown();
}

// The program goes on in the tray, if that's how to come back.
void Program::close() {
    if (!tray_ || !tray_->is_visible()) return leaves_.set();
    WindowState state = *window_.state();
    state.shown = false;
    window_.set(state);
}

View Program::view() {
    const View bar =
        WindowBar{&window_.state(), [this](const WindowState& next) { window_.set(next); },
                  [this] { window_.move(); }, [this] { close(); }};
    const View content = Frame{.width = fill,
                               .height = fill,
                               .top = WindowBar::kHeight,
                               .color = theme().page,
                               .child = mind_.view()};
    return Stack{.children = {content, bar}};
}

}  // namespace torvale
