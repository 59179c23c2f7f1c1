#include "mux/padded_stream.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"

namespace torvale {

Task<Result<Buffer>> PaddedStream::read() {
    if (read_ == kFrames && payload_ + padding_ == 0 && reader_.buffered().empty())
        return below_->read();
    return read_frame();
}

Task<Result<Buffer>> PaddedStream::read_frame() {
    while (payload_ == 0) {
        if (padding_ > 0) {
            if (reader_.buffered().empty()) CO_TRY(co_await reader_.more());
            const size_t size = std::min(padding_, reader_.buffered().size());
            reader_.consume(size);
            padding_ -= size;
            continue;
        }
        if (read_ == kFrames) {
            if (reader_.buffered().empty()) co_return co_await below_->read();
            co_return reader_.take_rest();
        }
        if (reader_.buffered().empty()) {
            const auto more = co_await reader_.more();
            if (!more && more.error().kind == ErrorKind::UnexpectedEof) co_return Buffer();
            if (!more) co_return fail(more.error());
        }
        const Bytes head = CO_TRY(co_await reader_.need(4));
        payload_ = big_endian<uint16_t>(head.first(2));
        padding_ = big_endian<uint16_t>(head.subspan(2, 2));
        reader_.consume(4);
        ++read_;
    }
    Buffer data = CO_TRY(co_await reader_.read(payload_));
    if (data.empty()) co_return fail(ErrorKind::UnexpectedEof);
    payload_ -= data.size();
    co_return data;
}

Task<Result<>> PaddedStream::write(Bytes data) {
    return [this, data]() -> Task<Result<>> {
        if (written_ == kFrames || data.empty()) return below_->write(data);
        return write_framed(data);
    };
}

Task<Result<>> PaddedStream::write_buffer(Buffer buffer) {
    if (written_ == kFrames || buffer.empty())
        co_return co_await below_->write_buffer(std::move(buffer));
    co_return co_await write_framed(buffer.data());
}

Task<Result<>> PaddedStream::write_framed(Bytes data) {
    while (!data.empty() && written_ < kFrames) {
        const Bytes piece = data.first(std::min<size_t>(data.size(), UINT16_MAX));
        const size_t padding = 256 + random_below(512);
        Buffer frame = Buffer::take(4 + piece.size() + padding);
        const auto head = frame.append(4);
        write_big_endian(piece.size(), head.first(2));
        write_big_endian(padding, head.subspan(2));
        std::ranges::copy(piece, frame.append(piece.size()).data());
        fill_random(frame.append(padding));
        ++written_;
        CO_TRY(co_await below_->write_buffer(std::move(frame)));
        data = data.subspan(piece.size());
    }
    if (data.empty()) co_return Result<>{};
    co_return co_await below_->write(data);
}

}  // namespace torvale
