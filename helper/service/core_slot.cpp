#include "service/core_slot.h"

#include <chrono>
#include <csignal>
#include <string_view>
#include <utility>

#include "async/event.h"
#include "async/race.h"
#include "async/runtime.h"
#include "async/wait_for.h"
#include "base/utf8.h"
#include "ipc/endpoint.h"
#include "ipc/handshake.h"
#include "platform/child_process.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 1500ms;  // while the core takes back its routes
constexpr auto kEndLimit = 1500ms;

std::unexpected<Refusal> refuse(uint16_t status, std::string code, std::string message) {
    return std::unexpected(Refusal{status, {std::move(code), std::move(message), {}}});
}

}  // namespace

struct CoreSlot::Core {
    std::unique_ptr<ChildProcess> process;
    std::string session_id;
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
    core->process->signal(SIGTERM);
    if (co_await timeout(kPatience, wait_for(&core->gone))) co_return Result<>{};
    core->process->signal(SIGKILL);
    if (!co_await timeout(kEndLimit, wait_for(&core->gone)))
        co_return fail(ErrorKind::TimedOut, "Core did not exit after termination");
    co_return Result<>{};
}

Task<> CoreSlot::watch(std::shared_ptr<Core> core) {
    std::string line;  // as far as it has come
    const std::string end = co_await core->process->heard_out([&](std::string_view text) {
        for (const char c : text) {
            if (c != '\n') {
                line += c;
                continue;
            }
            if (line.ends_with('\r')) line.pop_back();
            log_.add(repair_utf8(std::exchange(line, {})));
        }
    });
    if (!line.empty()) log_.add(repair_utf8(std::move(line)));
    if (!core->is_unwanted) log_.add(std::string(ipc::kCoreEnded) + end);
    if (core_ == core) core_ = nullptr;
    core->gone.set();
}

}  // namespace torvale
