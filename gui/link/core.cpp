/*
 * Runs one core process at a time and drives it towards the newest command. submit() queues a
 * command and wakes work(), which lets reach() release the old process and launch another, and
 * then answers the callers through settle() or give_up(). watch() follows a session until its link
 * ends and hands a lost process back to work() for cleaning up. The tasks share wanted_, session_
 * and process_ without a lock, so after a co_await these may have changed and are read again.
 */
#include "link/core.h"

#include <fmt/format.h>

#include <array>

#include "async/race.h"
#include "base/hex.h"
#include "base/random.h"
#include "ipc/endpoint.h"
#include "link/core_socket.h"
#include "log/log.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kConnectLimit = 10s;
constexpr auto kStopLimit = 10s;
constexpr auto kStopLimitAtExit = 1500ms;  // then by force
constexpr auto kKillLimit = 1s;
constexpr auto kPatience = 8s;      // with a core that doesn't answer
constexpr auto kLastWords = 500ms;  // from the end of a core's link to that of its process

std::string random_id() {
    std::array<uint8_t, 16> bytes;
    fill_random(bytes);
    return to_hex(bytes);
}

}  // namespace

// Close is final: once it is wanted, a later close joins the same command and shares its result,
// and a start fails at once.
Task<Result<Core::Reached>> Core::submit(std::shared_ptr<Core> self, Goal goal,
                                         HelperDemand demand) {
    std::shared_ptr<Command> command;
    if (self->wanted_ && self->wanted_->goal == Goal::Close) {
        if (goal != Goal::Close) co_return fail(ErrorKind::NotConnected, "the core is closed");
        command = self->wanted_;
    } else {
        command = std::make_shared<Command>(goal, ++self->revision_, std::move(demand));
        self->wanted_ = command;
        self->commands_.push_back(command);
        self->changed_.wake_all();
        self->wake();
    }
    while (!command->result)
        co_await command->finished.wait();
    co_return *command->result;
}

void Core::wake() {
    if (!std::exchange(is_working_, true)) scope_.spawn_until_cancelled(work(shared_from_this()));
}

// Lives only while there is something to do.
Task<> Core::work(std::shared_ptr<Core> self) {
    while (self->has_lost_core_ || !self->commands_.empty()) {
        if (std::exchange(self->has_lost_core_, false)) {
            // If this fails, process_ stays set and reach() tries again before it launches
            // anything.
            if (const auto released = co_await self->release(); !released)
                log_warning("the core that was lost may still run: {}", released.error().text());
            continue;
        }
        // wanted_ may be replaced while reach() runs, so the outcome is judged by what is wanted
        // afterwards. If a close has come in between, a failure isn't told to the callers; the
        // next round pursues the close.
        const auto command = self->wanted_;
        const auto reached = co_await self->reach(command);
        if (self->is_reached(*self->wanted_))
            self->settle();
        else if (!reached && (command == self->wanted_ || self->wanted_->goal != Goal::Close))
            self->give_up(command->revision, reached.error());
    }
    // No co_await lies between the loop's last check and this line, so no other task on this
    // thread can queue a command in between and count on a worker that is leaving.
    self->is_working_ = false;
}

// Any session satisfies a start, but a restart needs one whose launch began at its revision or
// later: a session of revision 2 doesn't do for restart 3.
bool Core::is_reached(const Command& command) const {
    if (command.goal == Goal::Close) return is_closed_;
    return session_ && (command.goal == Goal::Run || session_->revision >= command.revision);
}

void Core::settle() {
    for (const auto& command : std::exchange(commands_, {})) {
        const bool is_same = (command->goal == Goal::Close) == (wanted_->goal == Goal::Close);
        command->finish(Reached{command == wanted_ ? Outcome::Applied
                                : is_same          ? Outcome::Coalesced
                                                   : Outcome::Superseded,
                                session_});
    }
}

void Core::give_up(uint64_t revision, const Error& error) {
    // With 3, 4 and 5 waiting and 4 failed, 3 and 4 get the error and 5 stays for the next round.
    while (!commands_.empty() && commands_.front()->revision <= revision) {
        commands_.front()->finish(fail(error));
        commands_.pop_front();
    }
}

Task<Result<>> Core::reach(std::shared_ptr<const Command> command) {
    if (is_reached(*command)) co_return Result<>{};
    if (process_) CO_TRY(co_await release());
    // Looks at wanted_, not at the command, since a close may have come during the release; then
    // this returns without an error and work() takes up the close.
    if (wanted_->goal != Goal::Close) co_return co_await launch();
    if (command->goal == Goal::Close) {
        is_closed_ = true;
        losses_.close();
    }
    co_return Result<>{};
}

Task<Result<>> Core::launch() {
    // The revision is taken before the first wait, so a restart that comes during the launch is
    // newer and leads to another.
    CoreSession session{.demand = wanted_->demand, .revision = revision_};
    const std::string token = random_id(), address = ipc::gui_address(random_id());
    CoreSocket socket = CO_TRY(CoreSocket::listen(address));
    auto launched = co_await race(
        closing(),
        launcher_->start(
            {.address = address, .token = token, .needs_helper = session.demand != nullptr}));
    if (launched.index() == 0) co_return Result<>{};
    // Set before the core has connected, so that release() can stop it if it never does.
    process_ = CO_TRY(std::get<1>(std::move(launched)));
    session.owner = process_->owner();

    auto outcome = co_await race(closing(), connect(&socket, token));
    if (outcome.index() == 0) co_return Result<>{};  // the next step releases the process
    auto& connection = std::get<1>(outcome);
    if (!connection) {
        if (const auto released = co_await release(); !released)
            log_warning("the core that didn't start may still run: {}", released.error().text());
        co_return fail(std::move(connection).error());
    }
    session.connection = *std::move(connection);
    session_ = std::make_shared<const CoreSession>(std::move(session));
    scope_.spawn_until_cancelled(watch(shared_from_this(), session_));
    changed_.wake_all();
    co_return Result<>{};
}

Task<Result<std::shared_ptr<CoreConnection>>> Core::connect(CoreSocket* socket, std::string token) {
    auto accepted = timeout(kConnectLimit, socket->accept(std::move(token)));
    // A core that dies early is reported at once, not after the ten seconds.
    auto outcome = co_await race(std::move(accepted), process_->ended());
    if (const auto* end = std::get_if<1>(&outcome))
        co_return fail(ErrorKind::Other, "the core ended before it had connected: " + *end);
    if (auto& link = std::get<0>(outcome); !link)
        co_return fail(link.error().while_doing("wait for the core to connect"));
    CoreLink link = *std::get<0>(std::move(outcome));
    if (link.pid != process_->pid())
        co_return fail(ErrorKind::PermissionDenied,
                       fmt::format("process {} connected in place of the core, which is {}",
                                   link.pid, process_->pid()));
    co_return co_await CoreConnection::open(std::move(link.socket), scope_);
}

Task<> Core::watch(std::shared_ptr<Core> self, std::shared_ptr<const CoreSession> session) {
    const auto connection = session->connection;
    if ((co_await race(connection->ended(), connection->silent(5s, kPatience))).index() == 1)
        connection->give_up();
    Error reason = co_await connection->ended();
    if (self->session_ != session) co_return;  // it was stopped on purpose
    self->session_.reset();
    self->changed_.wake_all();
    const auto process = self->process_;
    // A core that timed out is killed; otherwise its process gets 500 ms to end and give a better
    // reason than the broken link.
    if (reason.kind == ErrorKind::TimedOut) {
        (void)co_await timeout(kKillLimit, process->kill());
    } else if (const auto end = co_await race(process->ended(), sleep(kLastWords));
               end.index() == 0) {
        reason = Error(ErrorKind::NotConnected, "it ended: " + std::get<0>(end));
    }
    self->losses_.try_send(std::move(reason));
    if (self->is_working_ || self->process_ != process) co_return;  // a new start was faster
    self->has_lost_core_ = true;
    self->wake();
}

Task<> Core::give_up() {
    const auto session = session_;
    if (session) session->connection->give_up();
    while (session && session_ == session)
        co_await changed_.wait();
}

// Leaves no process behind, unless it fails.
Task<Result<>> Core::release() {
    // Cleared before the stop, so that watch() sees that the end was wanted and reports no loss.
    const auto session = std::exchange(session_, nullptr);
    const auto stopped = co_await stop();
    if (session) session->connection->close();
    if (!stopped) {
        const Error error =
            stopped.error().while_doing(fmt::format("stop core {}", process_->pid()));
        // On closing, the failure is only logged and the process let go; otherwise process_ is
        // kept, so no second core starts beside it.
        if (wanted_->goal != Goal::Close) co_return fail(error);
        log_warning("left running at exit: {}", error.text());
    }
    process_.reset();
    co_return Result<>{};
}

Task<Result<>> Core::stop() {
    auto outcome = co_await race(closing(), timeout(kStopLimit, process_->stop()));
    if (auto* stopped = std::get_if<1>(&outcome)) co_return std::move(*stopped);
    if (co_await timeout(kStopLimitAtExit, process_->stop())) co_return Result<>{};
    co_return co_await timeout(kKillLimit, process_->kill());
}

Task<> Core::closing() {
    while (wanted_->goal != Goal::Close)
        co_await changed_.wait();
}

Task<Result<std::shared_ptr<const CoreSession>>> Core::running() {
    while (!session_) {
        if (wanted_ && wanted_->goal == Goal::Close)
            co_return fail(ErrorKind::NotConnected, "the core is closed");
        co_await changed_.wait();
    }
    co_return session_;
}

}  // namespace torvale
