#pragma once

#include <memory>

#include "async/task.h"
#include "base/error.h"
#include "net/stream.h"
#include "tunnel/connection_start.h"

namespace torvale {

// Dials a TCP connection within five seconds. Where a group can offer other members, one that fails
// or takes longer than usual is left for the next, at most five in all, and the group learns how
// each did. The log has a line about a failure.
Task<Result<std::unique_ptr<Stream>>> dial(DialJob job);

}  // namespace torvale
