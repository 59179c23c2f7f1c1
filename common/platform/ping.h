#pragma once

#include <array>
#include <chrono>
#include <functional>

#include "async/task.h"
#include "base/address.h"
#include "base/clock.h"
#include "base/error.h"

namespace torvale {

using PingPayload = std::array<uint8_t, 16>;

// The time that one ICMP echo to an IPv4 address takes. Only the destination's own answer with the
// same payload counts. `prepare` gets the socket before it is used.
Task<Result<std::chrono::milliseconds>> ping(IpAddress source, IpAddress destination,
                                             PingPayload payload, Clock::duration limit,
                                             std::function<Result<>(int descriptor)> prepare = {});

}  // namespace torvale
