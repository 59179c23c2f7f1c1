#include "net/multiplexed_stream.h"

#include <utility>

namespace torvale {

void MultiplexedStream::peer_ended() {
    has_ended_ = true;
    readable_.wake_all();
}

void MultiplexedStream::fail_with(Error error) {
    failure_ = std::move(error);
    readable_.wake_all();
    writable_.wake_all();
}

void MultiplexedStream::batch_left() {
    is_on_way_ = false;
    writable_.wake_all();
}

Task<Result<Buffer>> MultiplexedStream::read() {
    while (received_.empty() && !has_ended_ && !failure_)
        co_await readable_.wait();
    if (received_.empty()) {
        if (has_ended_) co_return Buffer();
        co_return fail(*failure_);
    }
    Buffer data = std::move(received_.front());
    received_.pop_front();
    consumed(data.size());
    co_return data;
}

// Until the connection has taken all that was to be sent.
Task<Result<>> MultiplexedStream::flush() {
    // Should the writer be dropped, its memory goes with it.
    struct Forget {
        MultiplexedStream* self;
        ~Forget() { self->unsent_ = {}; }
    } forget{this};
    wants_turn();
    const auto is_through = [this] {
        return unsent_.empty() && !is_on_way_ && (has_sent_end_ || !is_ending_);
    };
    const auto is_refused = [this] { return takes_no_more_ && !is_ending_; };
    while (!failure_ && !is_refused() && !is_through())
        co_await writable_.wait();
    // A peer that has heard all may answer and end before this runs again.
    if (is_through() || (is_refused() && unsent_.empty())) co_return Result<>{};
    if (failure_) co_return fail(*failure_);
    co_return fail(ErrorKind::BrokenPipe, "the peer has ended the stream");
}

Task<Result<>> MultiplexedStream::write(Bytes data) {
    if (is_ending_) co_return fail(ErrorKind::BrokenPipe);
    if (data.empty()) co_return Result<>{};
    unsent_ = data;
    co_return co_await flush();
}

Task<Result<>> MultiplexedStream::shutdown() {
    is_ending_ = true;
    co_return co_await flush();
}

}  // namespace torvale
