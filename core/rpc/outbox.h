#pragma once

#include <string>

#include "async/sync.h"
#include "base/error.h"
#include "ipc/frame.h"
#include "json/json.h"

namespace torvale::rpc {

// Frames on their way to the client. It is short, so that a client that stops reading holds back
// those who send to it.
using Outbox = Channel<std::string>;

inline constexpr size_t kOutboxSize = 16;

// A message with its header before it.
template <class Message>
std::string frame_of(const Message& message) {
    std::string frame(4, 0);
    json::write(frame, message);
    const auto header = ipc::frame_header(frame.size() - 4, ipc::kLargestFromCore);
    std::copy(header->begin(), header->end(), frame.begin());
    return frame;
}

}  // namespace torvale::rpc
