// Plays the GUI towards the helper service, for helper_test.py.
//
//     helper_client FOLDER install PKEXEC
//     helper_client FOLDER start ADDRESS TOKEN
//     helper_client FOLDER stop TOKEN
//     helper_client FOLDER owner
//     helper_client FOLDER run HOME
//
// The folder is the one that the GUI's program would lie in. Prints what came of it.
#include <fmt/core.h>

#include <csignal>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "async/race.h"
#include "async/runtime.h"
#include "helper/client.h"
#include "helper/install.h"
#include "ipc/core.h"
#include "link/core.h"
#include "link/direct_launcher.h"
#include "link/helper_launcher.h"
#include "log/log_watch.h"
#include "platform/signals.h"

namespace torvale {
namespace {

const char* word_of(HelperState state) {
    switch (state) {
        case HelperState::Ready:
            return "ready";
        case HelperState::Installed:
            return "installed";
        case HelperState::Refused:
            return "refused";
        case HelperState::Failed:
            return "failed";
        case HelperState::NobodyAsks:
            return "nobody asks";
        case HelperState::InsecureFolder:
            return "insecure folder";
        case HelperState::NeedsReinstall:
            return "needs reinstall";
    }
    return "";
}

// Runs a core until it is lost, or SIGTERM comes. Says meanwhile who has started it.
Task<std::string> run_core(std::string folder, std::string home) {
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    const auto helper = std::make_shared<HelperClient>(HelperPlaces{.own_folder = folder});
    const auto direct = std::make_shared<DirectLauncher>(scope, folder + "/QuillmontCore");
    const auto core =
        std::make_shared<Core>(scope, std::make_shared<HelperLauncher>(scope, helper, direct));
    const auto started = co_await core->start();
    if (!started) co_return started.error().text();
    (void)co_await core->call<ipc::CoreInit>({.home = std::move(home)});
    fmt::print("{}\n", started->session->owner == CoreOwner::Helper ? "helper" : "gui");
    std::fflush(stdout);
    Signals signals{SIGTERM};
    const auto end = co_await race(core->next_loss(), signals.next());
    const auto closed = co_await core->close();
    if (end.index() == 0) co_return std::get<0>(end)->text();
    co_return closed ? "closed" : closed.error().text();
}

Task<std::string> act(std::vector<std::string> arguments) {
    if (arguments[2] == "run") co_return co_await run_core(arguments[1], arguments[3]);
    if (arguments[2] == "owner") co_return other_owner({}).value_or("no other");
    HelperClient client({.own_folder = arguments[1]});
    if (arguments[2] == "install")
        co_return word_of((co_await install_helper(&client, arguments[3])).state);
    if (arguments[2] == "start") {
        const auto started = co_await client.start(arguments[3], arguments[4]);
        co_return started ? std::to_string(started->pid) : started.error().text();
    }
    const auto stopped = co_await client.stop(arguments[3]);
    co_return stopped ? "stopped" : stopped.error().text();
}

Task<int> run(std::vector<std::string> arguments) {
    const auto outcome =
        co_await race(act(std::move(arguments)), print_log(LogWatch(LogLevel::Info)));
    fmt::print("{}\n", std::get<0>(outcome));
    co_return 0;
}

}  // namespace
}  // namespace torvale

int main(int count, char** values) {
    torvale::Signals::block({SIGTERM});
    return torvale::Runtime().run(torvale::run({values, values + count}));
}
