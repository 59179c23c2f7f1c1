#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "async/sync.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "base/error.h"
#include "link/core_connection.h"
#include "link/core_process.h"

namespace torvale {

class CoreSocket;

// Why a core has to be started by the helper service, known to whom it belongs; null: it need not.
using HelperDemand = std::shared_ptr<const void>;

// One run of the core, up to its end or its replacement.
struct CoreSession {
    std::shared_ptr<CoreConnection> connection;
    CoreOwner owner = CoreOwner::Gui;
    HelperDemand demand;    // that it was started with
    uint64_t revision = 0;  // of the newest command when its start began
};

// The one place where cores are started and stopped. Callers say what they want and hear when it
// has come, or that somebody wanted something else since; only the newest wish is pursued, and
// there is never more than one core. One that is lost, or hangs, is told and not started again.
class Core : public std::enable_shared_from_this<Core> {
  public:
    Core(TaskScope scope, std::shared_ptr<CoreLauncher> launcher)
        : scope_(std::move(scope)), launcher_(std::move(launcher)) {}

    // How a command ended: by itself, with a later one for the same, or overtaken by another.
    enum class Outcome : uint8_t { Applied, Coalesced, Superseded };
    struct Reached {
        Outcome outcome = Outcome::Applied;
        std::shared_ptr<const CoreSession> session;  // null once closed
    };

    // A command holds from the moment it is awaited, also when its caller is dropped. The demand is
    // that of the newest command when a core is launched.
    Task<Result<Reached>> start(HelperDemand demand = {}) {
        return submit(shared_from_this(), Goal::Run, std::move(demand));
    }
    Task<Result<Reached>> restart(HelperDemand demand = {}) {  // by a new process
        return submit(shared_from_this(), Goal::RunAnew, std::move(demand));
    }
    Task<Result<Reached>> close() {
        return submit(shared_from_this(), Goal::Close, {});
    }  // for good

    std::shared_ptr<const CoreSession> session() const { return session_; }  // null: none runs
    uint64_t revision() const { return revision_; }  // of the newest command, counted from 1

    // Kills the core that runs, as it doesn't do what it should. It counts as lost.
    Task<> give_up();

    // Waits until a running core is lost, and tells why. Nothing once closed. One may listen.
    Task<std::optional<Error>> next_loss() { return losses_.receive(); }

    // A call to whichever core runs, or to the one that runs soon.
    template <class Method>
    Task<Result<typename Method::Result>> call(typename Method::Params params = {},
                                               Clock::duration limit = kCallLimit) {
        const auto session = CO_TRY(co_await timeout(std::min(limit, kReadyLimit), running()));
        co_return co_await session->connection->template call<Method>(std::move(params), limit);
    }

  private:
    enum class Goal : uint8_t { Run, RunAnew, Close };
    struct Command {
        Command(Goal g, uint64_t r, HelperDemand d) : goal(g), revision(r), demand(std::move(d)) {}
        void finish(Result<Reached> how) {
            result = std::move(how);
            finished.wake_all();
        }

        const Goal goal;
        const uint64_t revision;
        const HelperDemand demand;
        std::optional<Result<Reached>> result;
        WaitList finished;
    };

    static constexpr Clock::duration kReadyLimit = std::chrono::seconds(10);

    static Task<Result<Reached>> submit(std::shared_ptr<Core> self, Goal goal, HelperDemand demand);
    static Task<> work(std::shared_ptr<Core> self);
    static Task<> watch(std::shared_ptr<Core> self, std::shared_ptr<const CoreSession> session);

    bool is_reached(const Command& command) const;
    void settle();
    void give_up(uint64_t revision, const Error& error);
    void wake();

    Task<Result<>> reach(std::shared_ptr<const Command> command);
    Task<Result<>> launch();
    Task<Result<std::shared_ptr<CoreConnection>>> connect(CoreSocket* socket, std::string token);
    Task<Result<>> release();
    Task<Result<>> stop();
    Task<> closing();  // waits until it is wanted
    Task<Result<std::shared_ptr<const CoreSession>>> running();

    const TaskScope scope_;
    const std::shared_ptr<CoreLauncher> launcher_;
    uint64_t revision_ = 0;
    std::shared_ptr<Command> wanted_;                // the newest command
    std::deque<std::shared_ptr<Command>> commands_;  // that wait for their results
    WaitList changed_;                               // what is wanted, or the session
    bool is_working_ = false;
    bool is_closed_ = false;

    std::shared_ptr<CoreProcess> process_;  // may run; there is no new one before it has ended
    std::shared_ptr<const CoreSession> session_;
    bool has_lost_core_ = false;  // whose process has to be cleaned up
    Channel<Error> losses_{16};
};

}  // namespace torvale
