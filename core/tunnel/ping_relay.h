#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "async/task.h"
#include "base/address.h"
#include "dial/context.h"

namespace torvale {

// Asks the host whom a program behind the network device has pinged, in the program's words, and
// tells when it has answered. Nobody hears of a failure but the log.
Task<> relay_ping(std::shared_ptr<const DialServices> services, IpAddress to,
                  std::vector<uint8_t> request, std::move_only_function<void()> answered);

}  // namespace torvale
