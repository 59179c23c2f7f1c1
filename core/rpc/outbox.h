#pragma once

#include <string>

#include "async/sync.h"

namespace torvale::rpc {

// Frames on their way to the client. It is short, so that a client that stops reading holds back
// those who send to it.
using Outbox = Channel<std::string>;

inline constexpr size_t kOutboxSize = 16;

}  // namespace torvale::rpc
