// Plays the GUI towards the helper service, for helper_test.py.
//
//     helper_client FOLDER install PKEXEC
//     helper_client FOLDER start ADDRESS TOKEN
//     helper_client FOLDER stop TOKEN
//
// The folder is the one that the GUI's program would lie in. Prints what came of it.
#include <fmt/core.h>

#include <string>
#include <utility>
#include <vector>

#include "async/race.h"
#include "async/runtime.h"
#include "helper/client.h"
#include "helper/install.h"
#include "log/log_watch.h"

namespace torvale {
namespace {

const char* word_of(HelperState state) {
    switch (state) {
        case HelperState::Ready:
            return "ready";
        case HelperState::Installed:
            return "installed";
        case HelperState::Failed:
            return "failed";
        case HelperState::InsecureFolder:
            return "insecure folder";
        case HelperState::NeedsReinstall:
            return "needs reinstall";
    }
    return "";
}

Task<std::string> act(std::vector<std::string> arguments) {
    HelperClient client({.own_folder = arguments[1]});
    if (arguments[2] == "install")
        co_return word_of(co_await install_helper(&client, arguments[3]));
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
    return torvale::Runtime().run(torvale::run({values, values + count}));
}
