/*
 * Has the helper service start the core, or passes the request to the direct launcher when the
 * service can't be used or refuses in certain ways. A core that the service started is no child of
 * this program, so its end is noticed through a pidfd and the reason is then asked of the service.
 * Both go to watch_core, which offers them as a CoreProcess.
 */
#include "link/helper_launcher.h"

#include <poll.h>

#include <cerrno>
#include <chrono>
#include <string_view>

#include "async/fd.h"
#include "async/runtime.h"
#include "base/text.h"
#include "helper/install.h"
#include "ipc/endpoint.h"
#include "link/watched_core.h"
#include "log/log.h"

extern "C" {  // which the header itself forgets
#include <sys/pidfd.h>
}

namespace torvale {
namespace {

using namespace std::chrono_literals;

// The service hears of the end too, and then tells how it came.
Task<std::string> ask_for_end(std::shared_ptr<HelperClient> helper) {
    // Four questions, each after a pause of 100 ms, give the service at least 400 ms to learn of
    // the end before the reason counts as unknown.
    for (int i = 0; i < 4; ++i) {
        co_await sleep(100ms);
        if (auto end = co_await helper->core_end()) co_return *std::move(end);
    }
    co_return "unknown reason";
}

// A process of this user that another program has started.
Task<std::string> until_gone(std::shared_ptr<Fd> process, std::shared_ptr<HelperClient> helper) {
    pollfd end{.fd = process->get(), .events = POLLIN, .revents = 0};
    // A pidfd becomes readable when its process ends. With a timeout of 0, poll only looks: 0
    // means that it still runs, while 1, or -1 for an error, leaves the loop. A process that is
    // already gone thus needs no wait.
    while (poll(&end, 1, 0) == 0)
        co_await process->readable();
    co_return co_await ask_for_end(std::move(helper));
}

std::unique_ptr<CoreProcess> watch(const TaskScope& scope, pid_t pid,
                                   std::shared_ptr<HelperClient> helper) {
    const int descriptor = pidfd_open(pid, PIDFD_NONBLOCK);
    // If the process is already gone, there is nothing to open or to signal, so just the reason is
    // asked for.
    if (descriptor < 0)
        return watch_core(
            scope, CoreOwner::Helper, pid, [](int) {}, ask_for_end(std::move(helper)));
    // Shared by the signal function and the waiting task. Once open, it stands for this one
    // process even if the pid is given to another later.
    const auto process = std::make_shared<Fd>(descriptor);
    const auto signal = [process](int number) {
        pidfd_send_signal(process->get(), number, nullptr, 0);
    };
    return watch_core(scope, CoreOwner::Helper, pid, signal,
                      until_gone(process, std::move(helper)));
}

}  // namespace

Task<bool> HelperLauncher::is_usable(bool is_needed) {
    if (ipc::runtime_folder() != ipc::usual_runtime_folder()) {
        log_info("the helper service isn't used, as its core wouldn't look in {}",
                 ipc::runtime_folder());
        co_return false;
    }
    const bool may_come = is_needed && co_await run_blocking([places = helper_->places()] {
                              return is_installed(places);
                          });
    // Only a request that needs the helper waits for an installed service to come up; the others
    // take it as it is now.
    if (may_come) co_return co_await wait_for_helper(helper_.get());
    co_return co_await helper_->readiness() == HelperReadiness::Ready;
}

Task<Result<std::unique_ptr<CoreProcess>>> HelperLauncher::start(Request request) {
    if (!co_await is_usable(request.needs_helper))
        co_return co_await direct_->start(std::move(request));

    // Address and token aren't moved, as the fallback below may need the whole request again.
    const auto started = co_await helper_->start(request.address, request.token);
    if (started) co_return watch(scope_, pid_t(started->pid), helper_);
    // It may have started one all the same.
    if (const auto stopped = co_await helper_->stop(request.token); !stopped)
        log_warning("Failed to release the Helper session after a start failure: {}",
                    stopped.error().text());
    // These two codes alone lead to a direct start, even if the request needs the helper. Another
    // code, or an error that is no refusal, goes to the caller. The stop above comes first, so
    // that a core left by the service doesn't run beside the direct one.
    const auto* refusal = started.error().find<HelperRefusal>();
    if (!refusal || !is_one_of(refusal->code, {"coreVerificationFailed", "processLaunchFailed"}))
        co_return fail(started.error());
    log_warning("Helper could not start the Core ({}); falling back to direct Core",
                refusal->text());
    co_return co_await direct_->start(std::move(request));
}

}  // namespace torvale
