/*
 * Keeps a byte stream as a row of chunks, each marked with the stream position where it ends.
 * Appending either copies into the last chunk's free space or takes over a whole buffer. The total
 * ever appended minus the size is the position of the first byte still held, from which reads at
 * an offset are found.
 */
#include "netstack/byte_queue.h"

#include <algorithm>
#include <utility>

namespace torvale::netstack {

void ByteQueue::append(Bytes data, FrameHint room) {
    // A reader that keeps up gets small buffers, one that doesn't has its bytes
    // packed.
    constexpr size_t kLeast = 2048;
    while (!data.empty()) {
        std::span<uint8_t> space;
        if (!chunks_.empty()) space = chunks_.back().data.free_space();
        if (space.empty()) {
            const size_t size = chunks_.empty()
                                    ? std::clamp(data.size(), kLeast, Buffer::kStreamRead)
                                    : Buffer::kStreamRead;
            chunks_.push_back({Buffer::take(size, room.head_room, room.tail_room), appended_});
            space = chunks_.back().data.free_space();
        }
        const size_t count = std::min(space.size(), data.size());
        std::ranges::copy(data.first(count), space.begin());
        chunks_.back().data.fill(count);
        appended_ += count;
        chunks_.back().end = appended_;
        size_ += count;
        data = data.subspan(count);
    }
}

void ByteQueue::append(Buffer data) {
    if (data.empty()) return;
    // A buffer less than half full is copied, so it doesn't hold on to mostly unused memory: of a
    // capacity of 2048, 1000 bytes are copied and 1024 are moved in.
    if (2 * data.size() < data.capacity()) return append(data.data());
    appended_ += data.size();
    size_ += data.size();
    chunks_.push_back({std::move(data), appended_});
}

void ByteQueue::append(Bytes part, Buffer& of, FrameHint room) {
    if (2 * part.size() < of.capacity()) return append(part, room);
    // `part` must lie inside `of`. The bytes before it go first, so that all the excess left is
    // behind it.
    of.consume(size_t(part.data() - of.data().data()));
    of.shorten(of.size() - part.size());
    append(std::move(of));
}

void ByteQueue::append(ByteQueue&& other) {
    while (!other.empty())
        append(other.take_first());
}

void ByteQueue::consume(size_t count) {
    // `count` must not exceed the size, or this wraps around. The end marks stay valid, as they
    // count from the stream's start.
    size_ -= count;
    while (count > 0) {
        Buffer& first = chunks_.front().data;
        if (count < first.size()) return first.consume(count);
        count -= first.size();
        chunks_.pop_front();
    }
}

Buffer ByteQueue::take_first() {
    Buffer first = std::move(chunks_.front().data);
    size_ -= first.size();
    chunks_.pop_front();
    return first;
}

size_t ByteQueue::pieces(size_t offset, size_t most, std::span<Bytes>& out) const {
    // With ends at 100 and 250 and 200 bytes left, offset 60 gives position 110: the first chunk
    // is skipped and the second yields its last 140 bytes.
    const uint64_t begin = appended_ - size_ + offset;
    const size_t first =
        chunks_.count_while([&](const Chunk& chunk) { return chunk.end <= begin; });
    size_t total = 0;
    size_t used = 0;
    for (size_t i = first; i < chunks_.size() && used < out.size() && total < most; ++i) {
        Bytes data = chunks_[i].data.data();
        if (i == first) data = data.last(chunks_[i].end - begin);
        out[used] = data.first(std::min(data.size(), most - total));
        total += out[used++].size();
    }
    out = out.first(used);
    return total;
}

}  // namespace torvale::netstack
