#pragma once

#include <linux/netlink.h>

#include <functional>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

// Asks the kernel over netlink and passes on each message of its answer. `flags` beside
// NLM_F_REQUEST: NLM_F_DUMP for a whole table. It takes no longer than the kernel needs to look.
Result<> ask_netlink(int protocol, uint16_t type, uint16_t flags, Bytes question,
                     const std::function<void(const nlmsghdr&)>& each);

}  // namespace torvale
