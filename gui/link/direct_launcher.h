#pragma once

#include <string>
#include <utility>

#include "async/task_scope.h"
#include "link/core_process.h"

namespace torvale {

// Starts the core as a child of the GUI, with no more rights than the GUI has.
class DirectLauncher : public CoreLauncher {
  public:
    DirectLauncher(TaskScope scope, std::string core_path)
        : scope_(std::move(scope)), core_path_(std::move(core_path)) {}

    Task<Result<std::unique_ptr<CoreProcess>>> start(Request request) override;

  private:
    const TaskScope scope_;
    const std::string core_path_;
};

}  // namespace torvale
