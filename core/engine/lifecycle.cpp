#include "engine/lifecycle.h"

#include "engine/engine_error.h"
#include "log/log.h"

namespace torvale {

using Reason = EngineRefusal::Reason;

Result<uint64_t> Lifecycle::life() const {
    switch (state_) {
        case State::Off:
            return fail(refusal(Reason::NotInitialized));
        case State::ShuttingDown:
            return fail(refusal(Reason::ShuttingDown));
        case State::ShutdownOwed:
            return fail(refusal(Reason::ShutdownOwed));
        case State::On:
            break;
    }
    return life_;
}

Result<> Lifecycle::check(uint64_t life) const {
    if (TRY(this->life()) != life) return fail(refusal(Reason::ShuttingDown));
    return {};
}

Task<Result<>> Lifecycle::begin() {
    while (state_ == State::ShuttingDown)
        co_await changed_.wait();
    if (state_ == State::ShutdownOwed) co_return fail(refusal(Reason::InitBeforeShutdown));
    if (state_ == State::Off) set(State::On);
    co_return Result<>{};
}

Task<std::optional<Lifecycle::Shutdown>> Lifecycle::begin_shutdown() {
    if (state_ == State::Off) co_return std::nullopt;
    if (state_ == State::ShuttingDown) {
        while (state_ == State::ShuttingDown)
            co_await changed_.wait();
        if (state_ == State::ShutdownOwed)
            log_error("[Engine] the teardown this shutdown joined is still owed");
        co_return std::nullopt;
    }
    set(State::ShuttingDown);
    co_return Shutdown(*this);
}

void Lifecycle::set(State state) {
    state_ = state;
    if (state == State::On) ++life_;
    changed_.wake_all();
}

}  // namespace torvale
