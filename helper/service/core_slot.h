#pragma once

#include <expected>
#include <memory>
#include <string>

#include "async/sync.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "base/error.h"
#include "ipc/helper.h"
#include "service/core_program.h"
#include "service/log_ring.h"

namespace torvale {

// Why the core wasn't started or stopped, as the GUI is told.
struct Refusal {
    uint16_t status;
    ipc::HelperFailure failure;
};

// Runs one core at a time, with the rights of this process, and only the one that was shipped with
// it. The core ends with this process, however that ends.
class CoreSlot {
  public:
    CoreSlot(CoreProgram program, LogRing& log);

    // Ends the core that runs before, if any.
    Task<std::expected<ipc::HelperStarted, Refusal>> start(ipc::HelperStart wanted);

    // Does nothing to a core of another session.
    Task<std::expected<ipc::HelperStopped, Refusal>> stop(ipc::HelperStop wanted);

    // Nothing is started from then on.
    Task<Result<>> close();

  private:
    struct Core;

    Task<Result<>> end_core();
    Task<> watch(std::shared_ptr<Core> core);

    const CoreProgram program_;
    LogRing& log_;
    const TaskScope watching_{Loop::here(), std::make_shared<TaskTracker>(), Token()};
    Mutex turns_;  // held from the first look at the slot to the answer
    std::shared_ptr<Core> core_;
    bool is_closed_ = false;
};

}  // namespace torvale
