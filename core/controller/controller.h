#pragma once

#include <memory>

#include "api/context.h"
#include "async/task.h"

namespace torvale {

// Serves dashboards over HTTP at the address that the running settings name, and moves when they
// change. Runs until it is dropped.
Task<> run_controller(std::shared_ptr<ApiContext> api);

}  // namespace torvale
