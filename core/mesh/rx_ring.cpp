#include "mesh/rx_ring.h"

#include <algorithm>

namespace torvale::mesh {

RxRingReader::~RxRingReader() {
    close();
    wake_library();
    library_.rx_ring_release(&ring_);
}

bool RxRingReader::drain(const std::function<void(Bytes)>& deliver) {
    auto head = uint32_t(ring_.head.load());
    size_t taken = 0;
    while (taken < kMostAtOnce) {
        const uint32_t waiting = uint32_t(ring_.tail.load()) - head;
        if (waiting == 0) break;
        const size_t count = std::min<size_t>({waiting, kRxBatch, kMostAtOnce - taken});
        for (size_t i = 0; i < count; ++i, ++head)
            if (const Bytes packet = packet_at(head); !packet.empty()) deliver(packet);
        ring_.head = head;
        taken += count;
        wake_library();
    }
    return taken > 0;
}

Bytes RxRingReader::packet_at(uint32_t position) const {
    const RxSlot& slot = ring_.slots[position / kRxBatch % kRxSlots];
    const uint32_t i = position % kRxBatch;
    if (!slot.lengths) return {};
    const uint32_t length = slot.lengths[i];
    if (length > kRxStride) {
        const uint8_t* packet = slot.oversized ? slot.oversized[i] : nullptr;
        return packet ? Bytes(packet, length) : Bytes();
    }
    return slot.data ? Bytes(slot.data + size_t{i} * kRxStride, length) : Bytes();
}

// The library may have moved the tail just before it could see the flag, so look again behind it.
bool RxRingReader::park() {
    ring_.core_parked = 1;
    if (uint32_t(ring_.tail.load()) == uint32_t(ring_.head.load())) return true;
    unpark();
    return false;
}

void RxRingReader::reset() {
    uint64_t tail = close();
    ring_.head = uint32_t(tail);
    while (!ring_.tail.compare_exchange_weak(tail, tail + RxRing::kGeneration))
        ring_.head = uint32_t(tail);
    wake_library();
}

// Returns the tail's word as it is then.
uint64_t RxRingReader::close() {
    uint64_t tail = ring_.tail;
    while (tail & RxRing::kGeneration)
        if (ring_.tail.compare_exchange_weak(tail, tail + RxRing::kGeneration))
            return tail + RxRing::kGeneration;
    return tail;
}

void RxRingReader::wake_library() {
    if (ring_.lib_parked) library_.rx_space(node_);
}

}  // namespace torvale::mesh
