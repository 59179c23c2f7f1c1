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

std::string core_path() {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename("QuillmontCore");
}

Language system_language() {
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* locale = std::getenv(name); locale && *locale) return language_of(locale);
    return Language::English;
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

Program::Program(TaskScope scope, std::unique_ptr<Instance> instance)
    : scope_(std::move(scope)),
      instance_(std::move(instance)),
      core_(std::make_shared<Core>(scope_, std::make_shared<DirectLauncher>(scope_, core_path()))),
      ui_([this] { return when(*has_window_, [this] { return view(); }); }),
      window_(ui_, "quillmont", kSize, {.has_frame = false}) {
    language = system_language();
    has_window_ = true;
    window_.set_least_size(kLeastSize);
    window_.on_close = [this] { close(); };
}

Task<> Program::run() {
    scope_.spawn_until_cancelled(start_core());
    scope_.spawn_until_cancelled(watch_core());
    scope_.spawn_until_cancelled(hear_starts());
    scope_.spawn_until_cancelled(hear_signals());
    scope_.spawn_until_cancelled(stay_in_tray());
    co_await leaves_.wait();

    // The user sees it gone at once, however long the core takes.
    WindowState state = *window_.state();
    state.shown = false;
    window_.set(state);
    tray_.reset();
    if (!co_await timeout(kExitLimit, core_->close())) log_warning("the core was left running");
}

Task<> Program::start_core() {
    state_ = {CoreState::Starting};
    const auto started = co_await core_->start();
    if (!started)
        state_ = {CoreState::Failed, started.error().text()};
    else if (started->session)  // else the program ends
        state_ = {CoreState::Running, started->session->connection->hello().server.version};
}

Task<> Program::watch_core() {
    while (const auto loss = co_await core_->next_loss())
        state_ = {CoreState::Failed, loss->text()};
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
    const auto bus = Bus::open();
    if (!bus) {
        log_info("{}", bus.error().text());
        co_return;
    }
    scope_.spawn_until_cancelled(Bus::run(*bus));
    tray_ = std::make_unique<Tray>(*bus, [this] { show(); });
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
}

// The program goes on in the tray, if that's how to come back.
void Program::close() {
    if (!tray_ || !tray_->is_visible()) return leaves_.set();
    WindowState state = *window_.state();
    state.shown = false;
    window_.set(state);
}

View Program::view() {
    const CoreState& state = *state_;
    const bool has_failed = state.phase == CoreState::Failed;
    const std::string text = has_failed                           ? texts::core_stopped()
                             : state.phase == CoreState::Starting ? texts::core_starting()
                                                                  : texts::core_running();
    const auto again = [this] { scope_.spawn_until_cancelled(start_core()); };
    const View content = Frame{
        .width = fill,
        .height = fill,
        .left = 32,
        .right = 32,
        .color = theme().page,
        .child =
            Column{.gap = 16,
                   .align = 0.5,
                   .children = {Mark{}, Text{text, type::headline, theme().text, any_lines, 0.5},
                                Text{state.reason, type::footnote, theme().soft, any_lines, 0.5},
                                when(has_failed, FilledButton{texts::try_again(), again})}},
    };
    const View bar =
        WindowBar{&window_.state(), [this](const WindowState& next) { window_.set(next); },
                  [this] { window_.move(); }, [this] { close(); }};
    return Stack{.children = {content, bar}};
}

}  // namespace torvale
