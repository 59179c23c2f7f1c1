#include "proxy/naive/tunnel.h"

#include <utility>

namespace torvale::naive {

Task<Result<Buffer>> Tunnel::read() {
    if (is_accepted_) return request_->read();
    return read_first();
}

Task<Result<Buffer>> Tunnel::read_first() {
    for (;;) {
        const auto request = request_;
        const auto answer = co_await request->answer();
        if (answer) {
            CO_TRY(check_(*answer));
            break;
        }
        CO_TRY(co_await renew(request, answer.error()));
    }
    is_accepted_ = true;
    can_say_again_ = false;
    said_ = {};
    co_return co_await request_->read();
}

Task<Result<>> Tunnel::write(Bytes data) {
    if (!can_say_again_) return request_->write(data);
    return write_first(data);
}

Task<Result<>> Tunnel::write_first(Bytes data) {
    constexpr size_t kMostKept = 64 * 1024;
    if (said_.size() + data.size() > kMostKept) {
        can_say_again_ = false;
        said_ = {};
    } else {
        said_.insert(said_.end(), data.begin(), data.end());
    }
    const auto request = request_;
    auto written = co_await request->write(data);
    if (!written) co_return co_await renew(request, written.error());
    co_return written;
}

Task<Result<>> Tunnel::shutdown() {
    is_ending_ = true;
    const auto request = request_;
    auto ended = co_await request->shutdown();
    if (!ended) co_return co_await renew(request, ended.error());
    co_return ended;
}

// What is said meanwhile is said to the failed one and kept, so it goes along.
Task<Result<>> Tunnel::renew(std::shared_ptr<Request> failed, Error why) {
    const auto lock = co_await renewing_.lock();
    if (request_ != failed) co_return Result<>{};
    if (!can_say_again_ || !is_unseen(why)) co_return fail(std::move(why));
    std::shared_ptr<Request> request = CO_TRY(co_await ask_again_());
    for (size_t sent = 0; sent < said_.size();) {
        const std::vector<uint8_t> piece(said_.begin() + ptrdiff_t(sent), said_.end());
        CO_TRY(co_await request->write(piece));
        sent += piece.size();
    }
    if (!can_say_again_) co_return fail(std::move(why));
    if (is_ending_) CO_TRY(co_await request->shutdown());
    can_say_again_ = false;
    said_ = {};
    request_ = std::move(request);
    co_return Result<>{};
}

}  // namespace torvale::naive
