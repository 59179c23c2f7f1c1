#pragma once

#include <cstdint>
#include <string>

#include "async/sync.h"

namespace torvale::rpc {

struct Frame {
    std::string text;
    uint64_t subscription = 0;  // whose event it is, if any
    bool can_be_lost = true;    // where the client doesn't read for long
};

// Frames on their way to the client. It is short, so that a client that stops reading holds back
// those who send to it.
using Outbox = Channel<Frame>;

inline constexpr size_t kOutboxSize = 16;

}  // namespace torvale::rpc
