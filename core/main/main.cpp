#include <fmt/core.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <exception>
#include <span>
#include <string>
#include <vector>

#include "async/runtime.h"
#include "log/log_watch.h"
#include "main/command_line.h"
#include "main/hosted.h"
#include "main/standalone.h"
#include "platform/machine.h"
#include "platform/signals.h"
#include "profile/check.h"
#include "tun/capture.h"

// Tells the allocator to give back what a burst has held, bit by bit and on a thread of its own, so
// that nobody else has to think of it or wait for it.
extern "C" {
const char* malloc_conf = "background_thread:true";
}

namespace torvale {
namespace {

// What still holds a thread when the work is done, maybe a file on a disk that doesn't answer, or
// standard error that nobody reads, holds the program for three more seconds at most.
Task<int> end_soon_after(Task<int> work) {
    static std::atomic<int> status;
    status = co_await std::move(work);
    std::signal(SIGALRM, [](int) { std::_Exit(status); });
    alarm(3);
    co_return status;
}

int run(Task<int> work) {
    Runtime runtime(Runtime::default_workers());
    return runtime.run(end_soon_after(std::move(work)));
}

struct Start {
    int operator()(const PrintAndExit& text) const {
        fmt::print("{}", text.out);
        tell(text.error);
        return text.status;
    }
    int operator()(const CheckRequest& request) const {
        const CheckReport report =
            check_profile(request.profile, request.target, request.usual_home);
        fmt::print("{}\n", report.json);
        return report.is_good ? 0 : 1;
    }
    int operator()(const StandaloneArgs& arguments) const {
        Signals::block({SIGHUP});
        return run(run_standalone(arguments));
    }
    int operator()(const TidyRequest&) const {
        Capture::remove_leftovers();
        return 0;
    }
    int operator()(const HostedArgs& arguments) const {
        const auto token = read_session_token(STDIN_FILENO);
        if (auto* error = std::get_if<const char*>(&token)) {
            tell(fmt::format("[ERROR] session token: {}\n", *error));
            return 1;
        }
        return run(run_hosted(arguments.endpoint, std::get<std::string>(token)));
    }
};

}  // namespace
}  // namespace torvale

int main(int count, char** values) {
    using namespace torvale;
    std::signal(SIGPIPE, SIG_IGN);
    make_room_for_descriptors();
    Signals::block({SIGINT, SIGTERM});
    const std::vector<std::string> arguments(values + (count > 0), values + count);
    const char* home = std::getenv("HOME");
    const Command command = read_command_line(
        arguments, home ? std::optional<std::string>(home) : std::nullopt, isatty(STDIN_FILENO));
    try {
        return std::visit(Start{}, command);
    } catch (const std::exception& e) {
        tell(fmt::format("[ERROR] runtime: {}\n", e.what()));
        return 1;
    }
}
