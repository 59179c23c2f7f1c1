#include "main/hosted.h"

#include <fmt/core.h>

#include <csignal>
#include <cstdlib>
#include <memory>
#include <utility>

#include "api/core_api.h"
#include "async/race.h"
#include "async/task_scope.h"
#include "controller/controller.h"
#include "engine/engine.h"
#include "log/log_watch.h"
#include "platform/signals.h"
#include "rpc/link.h"

namespace torvale {

Task<int> run_hosted(std::string endpoint, std::string token) {
    Signals stop{SIGINT, SIGTERM};
    const TaskScope log(Loop::here(), std::make_shared<TaskTracker>(), Token());
    if (std::getenv("TORVALE_DEBUG"))
        log.spawn(print_log(LogWatch(LogLevel::Error, LogWatch::Scope::Forced)));
    auto link = co_await rpc::dial_gui(endpoint);
    if (!link) {
        tell(fmt::format("[ERROR] dial {}: {}\n", endpoint, link.error().text()));
        co_return 1;
    }
    if (auto proven = co_await rpc::authenticate(link->get(), std::move(token)); !proven) {
        tell(fmt::format("[ERROR] ipc authentication: {}\n", proven.error().text()));
        co_return 1;
    }

    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    const auto engine = std::make_shared<Engine>(scope, ProfileOwner::Host);
    {
        const auto api = std::make_shared<ApiContext>(engine, scope);
        auto served = rpc::serve(std::move(*link), std::make_shared<CoreApi>(api));
        (void)co_await race(stop.next(), race(std::move(served), run_controller(api)));
    }
    co_await engine->shut_down();
    scope.token().cancel();
    co_return 0;
}

}  // namespace torvale
