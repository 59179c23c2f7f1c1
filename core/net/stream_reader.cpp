#include "net/stream_reader.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/quic_reader.h"

namespace torvale {
namespace {

// A stream that was cut off says so with `UnexpectedEof` too. To whoever reads here, only a proper
// end may look like one.
Error as_failure(Error error) {
    if (error.kind == ErrorKind::UnexpectedEof) error.kind = ErrorKind::ConnectionReset;
    return error;
}

}  // namespace

Task<Result<Bytes>> StreamReader::need(size_t count) {
    return [this, count]() -> Task<Result<Bytes>> {
        if (buffer_.size() >= count) return buffer_.data();
        return read_until(count);
    };
}

Task<Result<Bytes>> StreamReader::read_until(size_t count) {
    while (buffer_.size() < count) {
        if (buffer_.empty()) buffer_ = {};  // holds no storage while it waits
        auto read = co_await stream_.read();
        if (!read) co_return fail(as_failure(std::move(read).error()));
        Buffer next = *std::move(read);
        if (next.empty()) co_return fail(ErrorKind::UnexpectedEof);
        if (buffer_.empty()) {
            buffer_ = std::move(next);
            continue;
        }
        auto room = buffer_.append(next.size());
        if (room.empty()) {
            // Twice the size each time, so that many small reads stay cheap.
            const size_t wanted = std::max(count, buffer_.size() + next.size());
            Buffer larger = Buffer::take(std::max(wanted, 2 * buffer_.size()));
            std::memcpy(larger.append(buffer_.size()).data(), buffer_.data().data(),
                        buffer_.size());
            buffer_ = std::move(larger);
            room = buffer_.append(next.size());
        }
        std::memcpy(room.data(), next.data().data(), next.size());
    }
    co_return buffer_.data();
}

Task<Result<Buffer>> StreamReader::read(size_t most) {
    return [this, most]() -> Task<Result<Buffer>> {
        if (buffer_.empty()) return read_next(most);
        return take(most);
    };
}

Task<Result<Buffer>> StreamReader::read_next(size_t most) {
    buffer_ = {};
    buffer_ = CO_TRY(co_await stream_.read());
    co_return take(most);
}

Buffer StreamReader::take(size_t most) {
    if (buffer_.size() <= most) return std::exchange(buffer_, {});
    Buffer front = Buffer::copy_of(buffer_.data().first(most));
    buffer_.consume(most);
    return front;
}

Task<Result<uint64_t>> read_quic_number(StreamReader* reader) {
    for (;;) {
        QuicReader bytes(reader->buffered());
        const uint64_t number = bytes.number();
        if (!bytes.has_failed()) {
            reader->consume(reader->buffered().size() - bytes.left().size());
            co_return number;
        }
        CO_TRY(co_await reader->more());
    }
}

Task<Result<Bytes>> need_address(StreamReader* reader, AddrCodec codec) {
    for (;;) {
        const Bytes bytes = reader->buffered();
        const size_t length = CO_TRY(codec.peek_length(bytes));
        if (length <= bytes.size()) co_return bytes.first(length);
        CO_TRY(co_await reader->need(length));
    }
}

Task<Result<Address>> read_address(StreamReader* reader, AddrCodec codec) {
    auto read = CO_TRY(codec.decode(CO_TRY(co_await need_address(reader, codec))));
    reader->consume(read->length);
    co_return std::move(read->address);
}

}  // namespace torvale
