#include "service/core_slot.h"

#include <array>
#include <chrono>
#include <csignal>
#include <utility>

#include "async/event.h"
#include "async/fd_io.h"
#include "async/race.h"
#include "async/runtime.h"
#include "base/utf8.h"
#include "ipc/endpoint.h"
#include "ipc/handshake.h"
#include "platform/child_process.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kEndLimit = 1500ms;
constexpr auto kLastWordsLimit = 100ms;  // when something else still holds the core's output

std::unexpected<Refusal> refuse(uint16_t status, std::string code, std::string message) {
    return std::unexpected(Refusal{status, {std::move(code), std::move(message), {}}});
}

}  // namespace

struct CoreSlot::Core {
    std::unique_ptr<ChildProcess> process;
    std::string session_id;
    std::string line;  // of its output, as far as it has come
    bool is_unwanted = false;
    Event gone;
};

CoreSlot::CoreSlot(CoreProgram program, LogRing& log) : program_(std::move(program)), log_(log) {}

Task<std::expected<ipc::HelperStarted, Refusal>> CoreSlot::start(ipc::HelperStart wanted) {
    if (!ipc::is_gui_address(wanted.address))
        co_return refuse(400, "invalidRequest", "invalid Core address");
    if (!ipc::is_session_token(wanted.session_id))
        co_return refuse(400, "invalidRequest", "invalid Core session ID");

    const auto turn = co_await turns_.lock();
    Result<> is_free = fail(ErrorKind::Cancelled, "Helper is shutting down");
    if (!is_closed_) is_free = co_await end_core();
    if (!is_free) {
        log_.add("Helper could not start a Core: " + is_free.error().text());
        co_return refuse(500, "coreStopFailed", is_free.error().text());
    }
    const auto verified = co_await run_blocking([program = program_] { return verify(program); });
    if (!verified) co_return refuse(409, "coreVerificationFailed", verified.error().text());

    auto process = ChildProcess::start(program_.path, {wanted.address}, wanted.session_id + "\n",
                                       ChildProcess::Bond::ToThread);
    if (!process) {
        const Error& error = process.error();
        log_.add(error.text());
        auto refusal = refuse(500, "processLaunchFailed", error.text());
        if (error.os_code)
            refusal.error().failure.details = ipc::HelperFailureDetails{error.os_code};
        co_return refusal;
    }
    core_ = std::make_shared<Core>(std::move(*process), wanted.session_id);
    const auto pid = uint32_t(core_->process->pid());
    watching_.spawn(watch(core_));
    co_return ipc::HelperStarted{std::move(wanted.session_id), pid};
}

Task<std::expected<ipc::HelperStopped, Refusal>> CoreSlot::stop(ipc::HelperStop wanted) {
    if (!ipc::is_session_token(wanted.session_id))
        co_return refuse(400, "invalidRequest", "invalid Core session ID");
    const auto turn = co_await turns_.lock();
    if (!core_) co_return ipc::HelperStopped{wanted.session_id, false, "notRunning"};
    if (core_->session_id != wanted.session_id)
        co_return ipc::HelperStopped{wanted.session_id, false, "sessionMismatch"};
    if (const auto ended = co_await end_core(); !ended) {
        log_.add("Helper could not stop the managed Core: " + ended.error().text());
        co_return refuse(500, "coreStopFailed", ended.error().text());
    }
    co_return ipc::HelperStopped{wanted.session_id, true, {}};
}

Task<Result<>> CoreSlot::close() {
    const auto turn = co_await turns_.lock();
    is_closed_ = true;
    co_return co_await end_core();
}

Task<Result<>> CoreSlot::end_core() {
    if (!core_) co_return Result<>{};
    const auto core = core_;
    core->is_unwanted = true;
    core->process->signal(SIGKILL);
    const auto until_gone = [](std::shared_ptr<Core> c) -> Task<> { co_await c->gone.wait(); };
    if (!co_await timeout(kEndLimit, until_gone(core)))
        co_return fail(ErrorKind::TimedOut, "Core did not exit after termination");
    co_return Result<>{};
}

// Keeps what it writes to its standard error, until it closes that.
Task<> CoreSlot::listen_to(Core* core) {
    std::array<uint8_t, 8192> room;
    for (;;) {
        const auto count = co_await read_some(&core->process->errors(), room);
        if (!count || *count == 0) break;
        for (const char c : as_text(Bytes(room).first(*count))) {
            if (c != '\n') {
                core->line += c;
                continue;
            }
            if (core->line.ends_with('\r')) core->line.pop_back();
            log_.add(repair_utf8(std::exchange(core->line, {})));
        }
    }
    if (!core->line.empty()) log_.add(repair_utf8(std::exchange(core->line, {})));
}

Task<> CoreSlot::watch(std::shared_ptr<Core> core) {
    (void)co_await race(listen_to(core.get()), core->process->ended());
    const std::string end = co_await core->process->ended();
    (void)co_await timeout(kLastWordsLimit, listen_to(core.get()));
    if (!core->is_unwanted) log_.add("Core exited on its own: " + end);
    if (core_ == core) core_ = nullptr;
    core->gone.set();
}

}  // namespace torvale
