#include "link/direct_launcher.h"

#include <csignal>
#include <optional>
#include <string_view>

#include "async/sync.h"
#include "log/log.h"
#include "platform/child_process.h"

namespace torvale {
namespace {

class DirectCore : public CoreProcess {
  public:
    DirectCore(std::unique_ptr<ChildProcess> child, const TaskScope& scope)
        : state_(std::make_shared<State>(std::move(child))) {
        scope.with_token(token_).spawn_until_cancelled(attend(state_));
    }
    ~DirectCore() override { token_.cancel(); }

    CoreOwner owner() const override { return CoreOwner::Gui; }
    pid_t pid() const override { return state_->child->pid(); }

    Task<std::string> ended() override { return ended(state_); }
    Task<Result<>> stop() override { return end_by(state_, SIGTERM); }
    Task<Result<>> kill() override { return end_by(state_, SIGKILL); }

  private:
    struct State {
        explicit State(std::unique_ptr<ChildProcess> c) : child(std::move(c)) {}

        const std::unique_ptr<ChildProcess> child;
        bool is_stopping = false;
        std::string last_words;
        std::optional<std::string> end;
        WaitList ended;
    };

    static Task<> attend(std::shared_ptr<State> state) {
        std::string end = co_await state->child->heard_out([&state](std::string_view text) {
            while (text.ends_with('\n'))
                text.remove_suffix(1);
            if (text.empty()) return;
            log_warning("core: {}", text);
            state->last_words = text;
        });
        if (!state->is_stopping)
            log_warning("core {} ended on its own: {}", state->child->pid(), end);
        if (!state->last_words.empty()) end += ", after saying: " + state->last_words;
        state->end = std::move(end);
        state->ended.wake_all();
    }

    static Task<std::string> ended(std::shared_ptr<State> state) {
        while (!state->end)
            co_await state->ended.wait();
        co_return *state->end;
    }

    static Task<Result<>> end_by(std::shared_ptr<State> state, int signal) {
        state->is_stopping = true;
        state->child->signal(signal);
        (void)co_await ended(state);
        co_return Result<>{};
    }

    const Token token_;
    const std::shared_ptr<State> state_;
};

}  // namespace

Task<Result<std::unique_ptr<CoreProcess>>> DirectLauncher::start(Request request) {
    auto child = ChildProcess::start(core_path_, {request.address}, request.token + "\n");
    if (!child) return fail(std::move(child).error());
    return std::make_unique<DirectCore>(*std::move(child), scope_);
}

}  // namespace torvale
