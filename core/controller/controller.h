#pragma once

#include <memory>

#include "api/context.h"
#include "async/task.h"
#include "base/error.h"
#include "base/host_port.h"

namespace torvale {

// Serves dashboards over HTTP at the address that the running settings name, and moves when they
// change. Runs until it is dropped.
Task<> run_controller(std::shared_ptr<ApiContext> api);

// Where it listens, of a text like "127.0.0.1:9090", "localhost:9090" or ":9090".
Result<HostPort> read_controller_address(std::string_view text);

}  // namespace torvale
