#include "datagram/mux_stream.h"

#include <algorithm>
#include <utility>

namespace torvale {

std::vector<uint8_t> MuxStream::begin() {
    std::vector<uint8_t> frames;
    if (std::exchange(has_begun_, true)) return frames;
    const SocketAddress nowhere{*IpAddress::parse("127.0.0.1"), 0};
    (void)MuxFrame{
        .status = MuxFrame::Status::New, .carries = MuxFrame::Carries::Bytes, .address = nowhere}
        .append_to(frames);
    return frames;
}

Task<Result<Buffer>> MuxStream::read() {
    while (!has_ended_) {
        const auto read = CO_TRY(read_mux_frame(reader_.buffered(), MuxEnd::Plugin));
        if (!read) {
            CO_TRY(co_await reader_.more());
            continue;
        }
        has_ended_ = read->frame.status == MuxFrame::Status::End;
        const bool has_data = read->frame.status < MuxFrame::Status::End && read->frame.data;
        Buffer data = has_data ? Buffer::copy_of(*read->frame.data) : Buffer();
        reader_.consume(read->length);
        if (!data.empty()) co_return data;
    }
    co_return Buffer();
}

Task<Result<>> MuxStream::write(Bytes data) {
    while (!data.empty()) {
        const Bytes piece = data.first(std::min<size_t>(data.size(), UINT16_MAX));
        std::vector<uint8_t> frames = begin();
        CO_TRY(MuxFrame{.data = piece}.append_to(frames));
        CO_TRY(co_await below_->write(frames));
        data = data.subspan(piece.size());
    }
    co_return Result<>{};
}

Task<Result<>> MuxStream::shutdown() {
    std::vector<uint8_t> frames = begin();
    CO_TRY(MuxFrame{.status = MuxFrame::Status::End}.append_to(frames));
    CO_TRY(co_await below_->write(frames));
    co_return co_await below_->shutdown();
}

}  // namespace torvale
