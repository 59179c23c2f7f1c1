#include "transport/http_disguise.h"

#include <utility>

namespace torvale {

Task<Result<Buffer>> HttpDisguise::read() {
    if (read_head_ || !reader_.buffered().empty()) return read_first();
    return below_->read();
}

Task<Result<Buffer>> HttpDisguise::read_first() {
    if (read_head_) {
        CO_TRY(co_await read_head_(&reader_));
        read_head_ = nullptr;
    }
    co_return co_await reader_.read(SIZE_MAX);
}

Task<Result<>> HttpDisguise::write(Bytes data) {
    if (write_head_) return write_first(data);
    return below_->write(data);
}

Task<Result<>> HttpDisguise::write_buffer(Buffer buffer) {
    if (write_head_) return write_first(std::move(buffer));
    return below_->write_buffer(std::move(buffer));
}

Task<Result<>> HttpDisguise::write_first(Bytes data) {
    std::string first = CO_TRY(std::exchange(write_head_, nullptr)(data));
    first += as_text(data);
    co_return co_await below_->write(as_bytes(first));
}

Task<Result<>> HttpDisguise::shutdown() {
    if (write_head_) CO_TRY(co_await write_first(Bytes()));
    co_return co_await below_->shutdown();
}

}  // namespace torvale
