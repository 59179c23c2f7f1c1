#pragma once

#include <utility>

#include "async/task.h"
#include "base/addr_codec.h"
#include "base/error.h"
#include "net/buffer.h"
#include "net/stream.h"

namespace torvale {

// Reads items of known or growing length from a stream: look first, consume when the whole item is
// there. Dropping a call at any point loses nothing. What is left over can be taken out, so that
// the bytes behind a handshake reach whoever comes next.
class StreamReader {
  public:
    // `early` was read from the stream already.
    explicit StreamReader(Stream& stream, Buffer early = {})
        : stream_(stream), buffer_(std::move(early)) {}

    Bytes buffered() const { return buffer_.data(); }

    // At least `count` bytes, and whatever else has arrived. The view holds until the next call.
    Task<Result<Bytes>> need(size_t count);

    // More bytes than before; `UnexpectedEof` at the end of the stream.
    Task<Result<Bytes>> more() { return need(buffer_.size() + 1); }

    // Up to `most` bytes: of those that are there, else of those that come next. An empty buffer is
    // the end of the stream.
    Task<Result<Buffer>> read(size_t most);

    void consume(size_t count) { buffer_.consume(count); }
    Buffer take_rest() { return std::move(buffer_); }

  private:
    Task<Result<Bytes>> read_until(size_t count);
    Task<Result<Buffer>> read_next(size_t most);
    Buffer take(size_t most);

    Stream& stream_;
    Buffer buffer_;
};

// Takes out a number in QUIC's form.
Task<Result<uint64_t>> read_quic_number(StreamReader* reader);

// Waits until the reader has the whole address that comes next, and gives its bytes.
Task<Result<Bytes>> need_address(StreamReader* reader, AddrCodec codec);

// The same address, taken out.
Task<Result<Address>> read_address(StreamReader* reader, AddrCodec codec);

}  // namespace torvale
