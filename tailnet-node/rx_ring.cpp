#include "tailnet-node/rx_ring.h"

#include <algorithm>
#include <utility>

namespace torvale::tailnet {

SharedRing::SharedRing() : RxRing{} {
    for (uint32_t slot = 0; slot < kRxSlots; ++slot)
        slots[slot] = {place(slot * kRxBatch), &length(slot * kRxBatch), nullptr};
    tail = kGeneration;  // open
    refcount = 1;
}

RingWriter::RingWriter(std::function<void()> wake_reader)
    : ring_(new SharedRing), wake_reader_(std::move(wake_reader)) {}

Task<> RingWriter::write(std::vector<Buffer> packets) {
    std::span<const Buffer> left = packets;
    for (;;) {
        left = left.subspan(write_now(left));
        if (left.empty()) break;
        // Whoever takes packets out after this sees that somebody waits.
        ring_->lib_parked = 1;
        left = left.subspan(write_now(left));
        if (left.empty()) break;
        co_await space_.wait();
    }
    ring_->lib_parked = 0;
}

size_t RingWriter::write_now(std::span<const Buffer> packets) {
    uint64_t before = ring_->tail;
    if (!(before & RxRing::kGeneration)) return packets.size();
    const uint32_t used = uint32_t(before) - uint32_t(ring_->head.load());
    uint32_t position = uint32_t(before);
    const uint32_t end = position + (SharedRing::kPackets - used);
    size_t done = 0;
    for (; done < packets.size() && position != end; ++done) {
        const Bytes packet = packets[done].data();
        if (packet.size() > kRxStride) continue;
        std::ranges::copy(packet, ring_->place(position));
        ring_->length(position++) = uint32_t(packet.size());
    }
    // Fails when the host has closed the ring meanwhile, which was the end of these packets too.
    const uint64_t after = (before & ~uint64_t{UINT32_MAX}) | position;
    if (ring_->tail.compare_exchange_strong(before, after) && ring_->core_parked) wake_reader_();
    return done;
}

}  // namespace torvale::tailnet
