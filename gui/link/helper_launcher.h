#pragma once

#include <memory>
#include <utility>

#include "async/task_scope.h"
#include "helper/client.h"
#include "link/core_process.h"

namespace torvale {

// Starts the core through the helper service, which gives it the rights for the network device.
// Where no good service runs, the core is started directly, and lacks them.
class HelperLauncher : public CoreLauncher {
  public:
    HelperLauncher(TaskScope scope, std::shared_ptr<HelperClient> helper,
                   std::shared_ptr<CoreLauncher> direct)
        : scope_(std::move(scope)), helper_(std::move(helper)), direct_(std::move(direct)) {}

    Task<Result<std::unique_ptr<CoreProcess>>> start(Request request) override;

  private:
    Task<bool> is_usable(bool is_needed);

    const TaskScope scope_;
    const std::shared_ptr<HelperClient> helper_;
    const std::shared_ptr<CoreLauncher> direct_;
};

}  // namespace torvale
