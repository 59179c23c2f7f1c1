#pragma once

#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "net/buffer.h"
#include "net/stream.h"
#include "netstack/ring.h"

namespace torvale::netstack {

// Bytes in order, in pooled buffers. Those that are full enough pass through
// without being copied.
class ByteQueue {
  public:
    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }

    void append(Bytes data, FrameHint room = {});
    void append(Buffer data);
    void append(Bytes part, Buffer& of, FrameHint room);  // keeps that buffer if it's worth it
    void append(ByteQueue&& other);

    void consume(size_t count);
    Buffer take_first();  // all of the first buffer

    // An empty queue keeps a little memory for what may follow.
    void release() { chunks_.release(); }
    bool has_memory() const { return chunks_.has_memory(); }

    // The bytes from `offset` on as pieces, as many as there is place for and at
    // most `most` bytes. Returns how many bytes they have, and shortens `out` to
    // the pieces that were used.
    size_t pieces(size_t offset, size_t most, std::span<Bytes>& out) const;

  private:
    struct Chunk {
        Buffer data;
        uint64_t end = 0;  // counted from the first byte ever
    };

    Ring<Chunk> chunks_;
    size_t size_ = 0;
    uint64_t appended_ = 0;
};

}  // namespace torvale::netstack
