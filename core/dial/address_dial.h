#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "base/address.h"
#include "base/error.h"
#include "dial/plan.h"
#include "net/stream.h"

namespace torvale {

using Connect = std::function<Task<Result<std::unique_ptr<Stream>>>(SocketAddress)>;

// Connects to one of the plan's addresses, over sockets or inside a tunnel, as `connect` does it.
// `all_at_once` tries each address at the same time. Else those of one family follow each other,
// and where there are both, the preferred one has 300 ms to win against the other. A refusal of the
// core's own ends the dial; other failures come back together as a `JoinedDialError`.
Task<Result<std::unique_ptr<Stream>>> dial_addresses(DialPlan plan, uint16_t port,
                                                     IpStrategy strategy, bool all_at_once,
                                                     Connect connect);

}  // namespace torvale
