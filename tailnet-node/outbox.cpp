#include "tailnet-node/outbox.h"

#include "tailnet-node/sealing.h"

namespace torvale::tailnet {
namespace {

constexpr size_t kMostPackets = 1024;
constexpr size_t kMostBytes = 2 << 20;

}  // namespace

size_t Outbox::put(const uint8_t* const* packets, const size_t* lengths,
                   const uint16_t* segment_sizes, size_t count) {
    size_t taken = 0;
    bool was_empty;
    {
        std::lock_guard lock(mutex_);
        was_empty = packets_.empty();
        for (; taken < count && packets_.size() < kMostPackets && bytes_ < kMostBytes; ++taken) {
            packets_.push_back(
                {Buffer::copy_of({packets[taken], lengths[taken]}, Seal::kHeadSize, Seal::kTagSize),
                 segment_sizes[taken]});
            bytes_ += lengths[taken];
        }
        if (taken == 0 && count > 0) is_awaited_ = true;
    }
    if (was_empty && taken > 0) wake_node_();
    return taken;
}

Outbox::Taken Outbox::take() {
    std::lock_guard lock(mutex_);
    bytes_ = 0;
    return {std::exchange(packets_, {}), std::exchange(is_awaited_, false)};
}

}  // namespace torvale::tailnet
