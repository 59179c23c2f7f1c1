#include <fcntl.h>
#include <fmt/core.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "async/fd_io.h"
#include "async/runtime.h"
#include "base/text.h"
#include "connect/connection.h"
#include "connect/network_watch.h"
#include "connect/rights.h"
#include "link/direct_launcher.h"
#include "link/helper_launcher.h"
#include "log/log.h"
#include "log/log_watch.h"

// The GUI without a window, for end-to-end tests: it connects and disconnects as its standard input
// says, and tells each state of the connection.
namespace torvale {
namespace {

struct Arguments {
    std::string core;  // the program
    std::string home;
    std::string bootstrap;  // a file: what the account service would answer
    std::string test_url;
};

void follow(Connection& connection, std::string_view order) {
    if (order.starts_with("connect "))
        connection.connect(std::string(order.substr(8)));
    else if (order == "disconnect")
        connection.disconnect();
}

void tell(const ConnectionState& state) {
    fmt::print("{}{}{}{}\n", word_of(state.phase), state.is_reconnecting ? " again" : "",
               state.awaits_network ? " offline" : "",
               state.failure ? fmt::format(" {}", word_of(state.failure->kind)) : "");
    std::fflush(stdout);
}

Task<> run(Arguments arguments) {
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    scope.spawn_until_cancelled(print_log(LogWatch(LogLevel::Info)));
    const auto helper = std::make_shared<HelperClient>(
        HelperPlaces{.own_folder = std::filesystem::path(arguments.core).parent_path()});
    const auto direct = std::make_shared<DirectLauncher>(scope, arguments.core);
    const auto core =
        std::make_shared<Core>(scope, std::make_shared<HelperLauncher>(scope, helper, direct));
    const std::shared_ptr<const Home> home = Home::open(arguments.home).value();
    const auto preferences = PreferencesFile::open(home).value();
    {
        Tunnel tunnel({.core = core,
                       .home = home,
                       .preferences = preferences.get(),
                       .test_url = arguments.test_url,
                       .ask_for_rights = rights_by_helper(
                           helper, [](const std::string& text) { log_info("{}", text); })});
        ConnectAccount account;
        account.user = "someone";
        account.credential = "secret";
        account.routing = Routing{.rules = {fmt::format("MATCH,{}", kNodeName)}};
        std::stringstream bootstrap;
        bootstrap << std::ifstream(arguments.bootstrap).rdbuf();
        account.bootstrap =
            std::make_shared<const json::Value>(json::read<json::Value>(bootstrap.str()).value());

        Connection connection(&account, &tunnel, preferences.get());
        const Watch watch([&] { return *connection.state; }, tell);
        TaskSlot network;
        network.start(follow_network(&connection, &tunnel, core));
        fcntl(STDIN_FILENO, F_SETFL, O_NONBLOCK);
        Fd input(dup(STDIN_FILENO));
        std::array<uint8_t, 4096> room;
        for (;;) {  // an order comes as a whole
            const size_t count = (co_await read_some(&input, room)).value_or(0);
            if (count == 0) break;
            for (std::string_view order : Split(as_text({room.data(), count}), '\n'))
                follow(connection, order);
        }
    }
    (void)co_await core->close();
}

}  // namespace
}  // namespace torvale

int main(int, char** arguments) {
    torvale::Runtime().run(torvale::run({arguments[1], arguments[2], arguments[3], arguments[4]}));
}
