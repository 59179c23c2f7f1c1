#pragma once

#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include "net/buffer.h"

namespace torvale::tailnet {

// Packets on their way from any thread of the host to the node's loop.
class Outbox {
  public:
    struct Packet {
        Buffer data;
        uint16_t segment_size = 0;  // 0: it is just one
    };

    // `wake_node` is called when packets lie here after there were none.
    explicit Outbox(std::function<void()> wake_node) : wake_node_(std::move(wake_node)) {}

    // Takes the first packets and returns how many; after a 0, the next `take` says that somebody
    // waits.
    size_t put(const uint8_t* const* packets, const size_t* lengths, const uint16_t* segment_sizes,
               size_t count);

    struct Taken {
        std::vector<Packet> packets;
        bool is_awaited = false;
    };
    Taken take();

  private:
    const std::function<void()> wake_node_;
    std::mutex mutex_;
    std::vector<Packet> packets_;
    size_t bytes_ = 0;
    bool is_awaited_ = false;
};

}  // namespace torvale::tailnet
