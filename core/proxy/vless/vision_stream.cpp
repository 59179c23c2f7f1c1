#include "proxy/vless/vision_stream.h"

#include "tls/tls_stream.h"

namespace torvale {

Result<std::unique_ptr<RecordStream>> take_tls13_records(std::unique_ptr<Stream> stream) {
    auto records = TRY(take_records(std::move(stream)));
    if (!records->is_tls13())
        return fail(ErrorKind::Other, "XTLS Vision based on TLS 1.3 outer connection");
    return records;
}

Task<Result<Buffer>> VisionStream::read_block() {
    while (reads_blocks_) {
        if (block_) {
            CO_TRY(co_await finish_block());
            continue;
        }
        const auto head =
            CO_TRY(VisionHead::read(reader_.buffered(), is_first_ ? &user_ : nullptr));
        if (head && reader_.buffered().size() >= head->length + head->content) {
            reader_.consume(head->length);
            is_first_ = false;
            block_ = head;
            if (head->content == 0) continue;
            Buffer content = Buffer::copy_of(reader_.buffered().first(head->content));
            reader_.consume(head->content);
            filter_.observe(content.data());
            co_return content;
        }
        const bool is_between_blocks = reader_.buffered().empty();
        const auto more = co_await reader_.more();
        if (more) continue;
        if (is_between_blocks && more.error().kind == ErrorKind::UnexpectedEof) co_return Buffer();
        co_return fail(more.error());
    }
    if (reader_.buffered().empty()) co_return co_await below_->read();
    co_return reader_.take_rest();
}

Task<Result<>> VisionStream::finish_block() {
    CO_TRY(co_await reader_.need(block_->padding));
    reader_.consume(block_->padding);
    reads_blocks_ = block_->command == VisionCommand::Continue;
    if (!reads_blocks_) read_on_(block_->command == VisionCommand::Direct);
    block_.reset();
    co_return Result<>{};
}

Task<Result<>> VisionStream::write_blocks(Bytes data) {
    std::vector<uint8_t> wire;
    const VisionCommand command = blocks_.add(data, filter_, wire);
    CO_TRY(co_await below_->write(wire));
    if (command == VisionCommand::Continue) co_return Result<>{};
    writes_blocks_ = false;
    if (command == VisionCommand::Direct) stop_sealing_();
    if (data.empty()) co_return Result<>{};
    co_return co_await below_->write(data);
}

}  // namespace torvale
