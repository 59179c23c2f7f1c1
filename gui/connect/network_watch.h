#pragma once

#include <memory>

#include "async/task.h"
#include "connect/connection.h"
#include "connect/tunnel.h"
#include "link/core.h"

namespace torvale {

// Tells the connection and the core when the computer's own network goes, comes back or becomes
// another. Runs for as long as it's let.
Task<> follow_network(Connection* connection, Tunnel* tunnel, std::shared_ptr<Core> core);

}  // namespace torvale
