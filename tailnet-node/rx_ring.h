#pragma once

#include <array>
#include <span>

#include "async/sync.h"
#include "base/bytes.h"
#include "mesh/node_abi.h"
#include "net/buffer.h"

namespace torvale::tailnet {

// The ring with the memory that it points to. It goes when the node and every host have let go.
class SharedRing final : public RxRing {
  public:
    SharedRing();
    SharedRing(const SharedRing&) = delete;

    void hold() { refcount.fetch_add(1, std::memory_order_relaxed); }
    void let_go() {
        if (refcount.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }

    uint8_t* place(uint32_t position) {
        return data_.data() + size_t{kRxStride} * (position % kPackets);
    }
    uint32_t& length(uint32_t position) { return lengths_[position % kPackets]; }

    static constexpr uint32_t kPackets = kRxSlots * kRxBatch;

  private:
    ~SharedRing() = default;

    std::array<uint8_t, size_t{kPackets} * kRxStride> data_;
    std::array<uint32_t, kPackets> lengths_;
};

// The library's end of the ring, on the node's loop. `wake_reader` is called when packets have come
// while the host slept.
class RingWriter {
  public:
    explicit RingWriter(std::function<void()> wake_reader);
    ~RingWriter() { ring_->let_go(); }

    SharedRing* ring() const { return ring_; }

    // Waits while the ring is full. Packets for a closed ring are lost, as is what is too long.
    Task<> write(std::vector<Buffer> packets);

    void has_space() { space_.wake_all(); }  // the host says so

  private:
    size_t write_now(std::span<const Buffer> packets);  // returns how many are done with

    SharedRing* const ring_;
    const std::function<void()> wake_reader_;
    WaitList space_;
};

}  // namespace torvale::tailnet
