#include "main/standalone.h"

#include <fmt/core.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "api/context.h"
#include "async/race.h"
#include "async/runtime.h"
#include "async/task_scope.h"
#include "base/text.h"
#include "controller/controller.h"
#include "engine/engine.h"
#include "log/log.h"
#include "log/log_watch.h"
#include "platform/signals.h"
#include "platform/uplink_watch.h"

namespace torvale {
namespace {

Result<std::string> make_directory(const std::string& path) {
    std::error_code error;
    const std::filesystem::path absolute = std::filesystem::absolute(path, error);
    const auto refuse = [&](const std::string& name) {
        return fail(Error::from_errno(error.value()).while_doing(name));
    };
    if (path.empty()) return fail(ErrorKind::InvalidInput, ": cannot make an empty path absolute");
    if (error) return refuse(path);
    std::filesystem::create_directories(absolute, error);
    if (error) return refuse(absolute);
    return absolute.string();
}

// Errors of the engine say first which kind they are, as in answers of the API.
template <class T>
Result<T> with_kind(Result<T> result) {
    if (!result) return fail(result.error().kind, api_error(result.error()).text());
    return result;
}

// True where connections over the old way no longer get answers.
bool has_left(const Uplink& old, const Uplink& now) {
    const auto is_gone = [&](const IpAddress& own) {
        return std::ranges::find(now.addresses, own) == now.addresses.end();
    };
    return old.interface != now.interface || std::ranges::any_of(old.addresses, is_gone);
}

// What one network's servers say of names needn't be true in another.
Task<> follow_network(std::shared_ptr<Engine> engine) {
    const auto watch = UplinkWatch::open();
    if (!watch) {
        log_warning("changes of the network go unnoticed: {}", watch.error().text());
        co_return;
    }
    Uplink last = co_await (*watch)->next();
    for (;;) {
        Uplink uplink = co_await (*watch)->next();
        if (uplink.interface.empty()) continue;
        log_info("the network has changed");
        engine->network_changed({.interface_changed = has_left(last, uplink)});
        last = std::move(uplink);
    }
}

// A core that is its own host: what a host program would ask of the engine, the command line and
// signals do here.
class Standalone {
  public:
    explicit Standalone(StandaloneArgs arguments)
        : arguments_(std::move(arguments)),
          engine_(std::make_shared<Engine>(scope_, ProfileOwner::CommandLine)),
          api_(std::make_shared<ApiContext>(engine_, scope_)) {}

    Task<int> run() {
        int status = 0;
        scope_.spawn_until_cancelled(run_controller(api_));
        scope_.spawn_until_cancelled(follow_network(engine_));
        auto started = co_await race(stop_.next(), race(hang_up_.next(), start()));
        if (auto* outcome = std::get_if<1>(&started)) {
            Result<> result = fail(ErrorKind::Other, "SIGHUP before the core had started");
            if (outcome->index() == 1) result = std::get<1>(std::move(*outcome));
            if (result) {
                tell_closed_ports();
                tell("[INFO] started\n");
                co_await serve();
            } else {
                tell(fmt::format("[ERROR] {}\n", escape_controls(result.error().text())));
                status = 1;
            }
        }
        co_await engine_->shut_down();
        scope_.token().cancel();
        co_return status;
    }

  private:
    Task<Result<>> start() {
        home_ = CO_TRY(
            co_await run_blocking([path = arguments_.directory] { return make_directory(path); }));
        CO_TRY(with_kind(co_await engine_->init(home_)));
        CO_TRY(co_await apply());
        co_return with_kind(co_await engine_->start());
    }

    Task<> serve() {
        for (;;) {
            const auto signal = co_await race(stop_.next(), hang_up_.next());
            if (signal.index() == 0) co_return;
            const auto outcome = co_await race(stop_.next(), apply());
            if (outcome.index() == 0) co_return;
            if (const Result<>& reloaded = std::get<1>(outcome); !reloaded) {
                tell(fmt::format("[ERROR] reload: {}\n", escape_controls(reloaded.error().text())));
                continue;
            }
            tell("[INFO] reloaded the config\n");
            tell_closed_ports();
        }
    }

    void tell_closed_ports() const {
        for (const ServiceFault& fault : engine_->status().faults) {
            if (fault.service == ServiceFault::Service::Tun ||
                fault.service == ServiceFault::Service::Mesh)
                continue;
            const bool is_taken = fault.reason == ServiceFault::Reason::AddressInUse;
            tell(fmt::format(
                "[ERROR] the core does not listen at {}: {}\n", escape_controls(fault.address),
                is_taken ? "another program has that port" : escape_controls(fault.message)));
        }
    }

    Task<Result<>> apply() {
        ApplyRequest request;
        std::string path = home_ + "/config.yaml";
        if (arguments_.profile) {
            std::error_code error;
            path = std::filesystem::absolute(*arguments_.profile, error);
            if (error)
                co_return fail(Error::from_errno(error.value()).while_doing(*arguments_.profile));
            request.profile = ProfileFile{path};
        }
        request.options.memory_watchdog = arguments_.memory_watchdog;
        request.options.memory_limit = arguments_.memory_limit;
        request.options.memory_safety_margin = arguments_.memory_safety_margin;
        request.options.memory_report_only = arguments_.memory_report_only;

        api_->own_profile = request.profile;
        const auto applied = with_kind(co_await engine_->apply(std::move(request)));
        if (!applied) co_return fail(applied.error().while_doing(path));
        for (const ProfileWarning& warning : *(*applied)->warnings)
            tell(fmt::format("[WARNING] {}: {}\n", escape_controls(warning.path),
                             escape_controls(warning.message)));
        co_return Result<>{};
    }

    const StandaloneArgs arguments_;
    const TaskScope scope_{Loop::here(), std::make_shared<TaskTracker>(), Token()};
    const std::shared_ptr<Engine> engine_;
    const std::shared_ptr<ApiContext> api_;
    Signals stop_{SIGINT, SIGTERM};
    Signals hang_up_{SIGHUP};
    std::string home_;
};

}  // namespace

Task<int> run_standalone(StandaloneArgs arguments) {
    // Lasts as long as the loop, so that the last lines are shown too.
    const TaskScope log(Loop::here(), std::make_shared<TaskTracker>(), Token());
    log.start_until_cancelled(print_log(LogWatch(LogLevel::Debug)));
    Loop::here().report_stalls(std::chrono::milliseconds(10), [](auto held, uintptr_t code) {
        log_debug("the main loop was held for {} ms by the code at {:#x}",
                  std::chrono::duration_cast<std::chrono::milliseconds>(held).count(), code);
    });
    Standalone standalone(std::move(arguments));
    co_return co_await standalone.run();
}

}  // namespace torvale
