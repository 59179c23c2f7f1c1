#include "mux/padded_stream.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"

namespace torvale {

const PaddedStream::Manner PaddedStream::kUsual{
    .frames = 16,
    .length_size = 2,
    .is_random = true,
    .cut = [](size_t data) -> Sizes {
        return {std::min<size_t>(data, UINT16_MAX), 256 + random_below(512)};
    },
    .piece = nullptr,
};

Task<Result<Buffer>> PaddedStream::read() {
    if (read_ == manner_.frames && payload_ + padding_ == 0 && reader_.buffered().empty())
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
        if (read_ == manner_.frames) {
            if (reader_.buffered().empty()) co_return co_await below_->read();
            co_return reader_.take_rest();
        }
        if (reader_.buffered().empty()) {
            const auto more = co_await reader_.more();
            if (!more && more.error().kind == ErrorKind::UnexpectedEof) co_return Buffer();
            if (!more) co_return fail(more.error());
        }
        const size_t size = 2 + manner_.length_size;
        const Bytes head = CO_TRY(co_await reader_.need(size)).first(size);
        payload_ = big_endian<uint16_t>(head.first(2));
        padding_ = big_endian<uint16_t>(head.subspan(2));
        reader_.consume(size);
        ++read_;
    }
    Buffer data = CO_TRY(co_await reader_.read(payload_));
    if (data.empty()) co_return fail(ErrorKind::UnexpectedEof);
    payload_ -= data.size();
    co_return data;
}

Task<Result<>> PaddedStream::write(Bytes data) {
    return [this, data]() -> Task<Result<>> {
        if (written_ == manner_.frames || data.empty()) return below_->write(data);
        return write_framed(data);
    };
}

Task<Result<>> PaddedStream::write_buffer(Buffer buffer) {
    if (written_ == manner_.frames || buffer.empty())
        co_return co_await below_->write_buffer(std::move(buffer));
    co_return co_await write_framed(buffer.data());
}

Task<Result<>> PaddedStream::write_framed(Bytes data) {
    while (!data.empty() && written_ < manner_.frames) {
        const Sizes sizes = manner_.cut(data.size());
        const size_t head_size = 2 + manner_.length_size;
        Buffer frame = Buffer::take(head_size + sizes.payload + sizes.padding);
        const auto head = frame.append(head_size);
        write_big_endian(sizes.payload, head.first(2));
        write_big_endian(sizes.padding, head.subspan(2));
        std::ranges::copy(data.first(sizes.payload), frame.append(sizes.payload).data());
        const auto padding = frame.append(sizes.padding);
        if (manner_.is_random)
            fill_random(padding);
        else
            std::ranges::fill(padding, 0);
        data = data.subspan(sizes.payload);
        ++written_;
        while (manner_.piece && !frame.empty()) {
            const size_t size = std::min(manner_.piece(sizes.payload), frame.size());
            CO_TRY(co_await below_->write(frame.data().first(size)));
            frame.consume(size);
        }
        if (!frame.empty()) CO_TRY(co_await below_->write_buffer(std::move(frame)));
    }
    if (data.empty()) co_return Result<>{};
    co_return co_await below_->write(data);
}

}  // namespace torvale
