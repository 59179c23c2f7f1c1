#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "async/race.h"
#include "async/runtime.h"
#include "async/task_slot.h"
#include "async/wait_for.h"
#include "desktop/appearance.h"
#include "desktop/bus.h"
#include "desktop/entry.h"
#include "desktop/instance.h"
#include "log/log.h"
#include "log/log_watch.h"
#include "main/program.h"
#include "platform/home.h"
#include "platform/signals.h"
#include "screens/logo.h"
#include "screens/startup_failure.h"
#include "texts/text.h"
#include "toolkit/boxes/roaming.h"
#include "toolkit/shell/window.h"

using namespace torvale;

namespace {

bool is_set(const char* variable) {
    const char* value = std::getenv(variable);
    return value && *value;
}

// Everything that the program keeps lies there, out of sight of other users.
Result<std::string> make_data_folder() {
    const char* home = std::getenv("HOME");
    const std::filesystem::path data =
        is_set("XDG_DATA_HOME") ? std::filesystem::path(std::getenv("XDG_DATA_HOME"))
                                : std::filesystem::path(home ? home : "/") / ".local/share";
    const std::string folder = data / "quillmont";
    if (auto made = TRY(Home::open(folder))->make(); !made)
        return fail(made.error().while_doing("create " + folder));
    return folder;
}

// The desktop shows the program's name and icon once it knows them.
void introduce(const std::string& folder) {
    const std::string icon = folder + "/icon.png";
    const auto entry = DesktopEntry::application(program_to_start(), icon);
    if (entry.is_there() || entry.is_edited()) return;
    draw_mark(256, kBrandColor).save(icon);
    if (const auto done = entry.set(true); !done)
        log_warning("the desktop doesn't know the program: {}", done.error().text());
}

// Everything that may fail for good. Without an instance: another one has come to the front.
Result<> prepare(Program::Parts& parts) {
    const std::string folder = TRY(make_data_folder());
    parts.instance = TRY(Instance::claim(folder));
    if (!parts.instance) return {};
    introduce(folder);
    parts.home = TRY(Home::open(folder));
    parts.preferences = TRY(PreferencesFile::open(parts.home));
    return {};
}

Result<> clear_data() {
    const auto home = TRY(Home::open(TRY(make_data_folder())));
    auto removed = home->remove_file("shared_preferences.json");
    if (!removed && removed.error().kind != ErrorKind::NotFound) return removed;
    return {};
}

// What the program logs, on standard error for as long as the slot lives.
TaskSlot show_log() {
    TaskSlot log;
    log.start(print_log(LogWatch(LogLevel::Info)));
    return log;
}

Task<Result<>> prepare_aloud(Program::Parts* parts) {
    const TaskSlot log = show_log();
    auto done = prepare(*parts);
    if (!done) log_error("Startup failed: {}", done.error().text());
    co_return done;
}

Task<> run_program(Program::Parts parts) {
    const TaskSlot log = show_log();
    const auto tracker = std::make_shared<TaskTracker>();
    const TaskScope scope(Loop::here(), tracker, Token());
    {
        Program program(scope, std::move(parts));
        co_await program.run();
        scope.token().cancel();
        co_await tracker->close_and_wait();
    }
}

Task<> show_at_starts(Instance* instance, Window* window) {
    for (;;) {
        const auto start = co_await instance->next_start();
        start.answer();
        window->raise(start.token);
    }
}

Task<> show_failure(Error error, std::unique_ptr<Instance> instance) {
    Event leaves;
    Ui* shown = nullptr;
    StartupFailure failure(error, {.copy = [&](std::string text) { shown->copy(text); },
                                   .clear_data = clear_data,
                                   .leave = [&] { leaves.set(); }});
    language = session_language();
    if (error.find<DamagedSettings>()) failure.ask_to_start_over();
    Cell<bool> is_dark;
    Ui ui(Shade{&is_dark, failure.view()});
    shown = &ui;
    TaskSlot bus_runs, follows_shade;
    if (const auto bus = Bus::open()) {
        bus_runs.start(Bus::run(*bus));
        follows_shade.start(follow_appearance(
            *bus, [&](Appearance now) { is_dark = now.dark, ui.still = now.still; }));
    }
    Window window(ui, "quillmont", {680, 580});
    window.on_close = [&] { leaves.set(); };
    TaskSlot hears_starts;
    if (instance) hears_starts.start(show_at_starts(instance.get(), &window));
    Signals signals{SIGINT, SIGTERM};
    (void)co_await race(signals.next(), wait_for(&leaves));
}

}  // namespace

int main(int count, char** arguments) {
    // Nothing of this program ever changes the system's proxy, so there is nothing to clear.
    if (std::ranges::find(arguments, arguments + count, std::string_view("--clear-stale-proxy")) !=
        arguments + count)
        return 0;
    std::signal(SIGPIPE, SIG_IGN);  // whoever reads the log may leave
    Signals::block({SIGINT, SIGTERM});
    Program::Parts parts;
    const auto prepared = Runtime().run(prepare_aloud(&parts));
    if (prepared && !parts.instance) return 0;
    if (!is_set("DISPLAY") && !is_set("WAYLAND_DISPLAY") && !is_set("QT_QPA_PLATFORM")) {
        std::fputs(
            "There is no display to open a window on. To run the core alone: "
            "QuillmontCore run --help\n",
            stderr);
        return 1;
    }
    const auto chosen = prepared ? parts.preferences->current->settings.app.locale : std::nullopt;
    han_forms = han_forms_of(chosen.value_or("") + ":" + session_locales());
    start_windows(count, arguments);
    set_program_icon(kDesktopName, [](Canvas& canvas, double size) {
        draw_mark(canvas, {0, 0, size, size}, kBrandColor);
    });
    Runtime runtime;
    if (prepared)
        runtime.run(run_program(std::move(parts)), host_windows);
    else
        runtime.run(show_failure(prepared.error(), std::move(parts.instance)), host_windows);
}
