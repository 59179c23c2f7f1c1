#include "proxy/snell/sealed_stream.h"

#include "net/prefixed_stream.h"

namespace torvale::snell {

Task<Result<Buffer>> SealedStream::read() {
    if (!unread_.empty()) co_return std::exchange(unread_, {});
    while (!has_end_mark_) {
        auto frame = CO_TRY(framing_->take(reader_.buffered()));
        if (!frame) {
            const auto more = co_await reader_.more();
            if (!more && more.error().kind == ErrorKind::UnexpectedEof &&
                reader_.buffered().empty() && !framing_->is_within_frame())
                break;
            CO_TRY(more);
            continue;
        }
        reader_.consume(frame->length);
        if (!frame->data) continue;
        has_end_mark_ = frame->data->empty();
        if (!has_end_mark_) co_return std::move(*frame->data);
    }
    co_return Buffer();
}

Task<Result<>> SealedStream::write(Bytes data) {
    is_written_to_ = std::exchange(has_request_, true);
    std::vector<uint8_t> frames;
    framing_->add(data, frames);
    co_return co_await below_->write(frames);
}

Task<Result<>> SealedStream::write_end() {
    std::vector<uint8_t> frame;
    framing_->add_end(frame);
    co_return co_await below_->write(frame);
}

std::pair<std::unique_ptr<Stream>, std::unique_ptr<Framing>> SealedStream::take_apart() {
    return {with_prefix(reader_.take_rest(), std::move(below_)), std::move(framing_)};
}

}  // namespace torvale::snell
