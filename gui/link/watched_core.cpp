/*
 * Makes a CoreProcess out of a pid, a function that signals it and a task that waits for its end.
 * The constructor starts attend, which awaits that task, stores the reason in the shared State and
 * wakes whoever waits in ended(). Stopping and killing send a signal and then wait for the same
 * stored end, so they return once the process is really gone.
 */
#include "link/watched_core.h"

#include <chrono>
#include <csignal>
#include <optional>
#include <utility>

#include "async/race.h"
#include "async/sync.h"
#include "log/log.h"

namespace torvale {
namespace {

constexpr auto kPatience = std::chrono::seconds(5);  // with a core that should end in order

class WatchedCore : public CoreProcess {
  public:
    WatchedCore(const TaskScope& scope, CoreOwner owner, pid_t pid, std::function<void(int)> signal,
                Task<std::string> end)
        : state_(std::make_shared<State>(owner, pid, std::move(signal))) {
        scope.with_token(token_).spawn_until_cancelled(attend(state_, std::move(end)));
    }
    // Ends the watching and sends no signal by itself.
    ~WatchedCore() override { token_.cancel(); }

    CoreOwner owner() const override { return state_->owner; }
    pid_t pid() const override { return state_->pid; }

    // The work is done by static coroutines that hold the State themselves, so they can still
    // finish after this object is gone.
    Task<std::string> ended() override { return ended(state_); }
    Task<Result<>> stop() override { return stop(state_); }
    Task<Result<>> kill() override { return end_by(state_, SIGKILL); }

  private:
    struct State {
        State(CoreOwner o, pid_t p, std::function<void(int)> s)
            : owner(o), pid(p), signal(std::move(s)) {}

        const CoreOwner owner;
        const pid_t pid;
        const std::function<void(int)> signal;
        bool is_stopping = false;
        std::optional<std::string> end;
        WaitList ended;
    };

    static Task<> attend(std::shared_ptr<State> state, Task<std::string> end) {
        // Stored before the waiters wake, as each of them checks it and would otherwise wait
        // again.
        state->end = co_await std::move(end);
        if (!state->is_stopping)
            log_warning("core {} ended on its own: {}", state->pid, *state->end);
        state->ended.wake_all();
    }

    static Task<std::string> ended(std::shared_ptr<State> state) {
        // Who asks after the end gets the stored reason without waiting.
        while (!state->end)
            co_await state->ended.wait();
        co_return *state->end;
    }

    static Task<Result<>> stop(std::shared_ptr<State> state) {
        // When the 5 seconds are over, just this wait is given up. The attending task goes on, so
        // the second end_by can still learn of the end, which SIGKILL brings because a process
        // can't catch it.
        if (co_await timeout(kPatience, end_by(state, SIGTERM))) co_return Result<>{};
        log_warning("core {} doesn't end in order, so it is killed", state->pid);
        co_return co_await end_by(state, SIGKILL);
    }

    static Task<Result<>> end_by(std::shared_ptr<State> state, int signal) {
        // Set before the signal, so that attend doesn't report the end as the core's own doing.
        state->is_stopping = true;
        // After the end the pid may belong to another process, so nothing is signalled then.
        if (!state->end) state->signal(signal);
        (void)co_await ended(state);
        co_return Result<>{};
    }

    const Token token_;
    const std::shared_ptr<State> state_;
};

}  // namespace

std::unique_ptr<CoreProcess> watch_core(const TaskScope& scope, CoreOwner owner, pid_t pid,
                                        std::function<void(int)> signal, Task<std::string> end) {
    return std::make_unique<WatchedCore>(scope, owner, pid, std::move(signal), std::move(end));
}

}  // namespace torvale
