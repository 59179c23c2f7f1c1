#include "http/http2_body.h"

#include <utility>

#include "http/http2_driver.h"

namespace torvale::http {

Http2Body::~Http2Body() {
    driver_->forget(this);
}

Task<Result<Buffer>> Http2Body::read() {
    while (received_.empty() && !has_ended_ && !failure_)
        co_await readable_.wait();
    if (received_.empty()) {
        if (has_ended_) co_return Buffer();
        co_return fail(*failure_);
    }
    Buffer data = std::move(received_.front());
    received_.pop_front();
    driver_->consumed(this, data.size());
    co_return data;
}

Task<> Http2Body::broken() {
    while (!failure_)
        co_await readable_.wait();
}

// Until the stream below has taken all that was to be sent.
Task<Result<>> Http2Body::flush() {
    // Should the writer be dropped, its memory goes with it.
    struct Forget {
        Http2Body* self;
        ~Forget() { self->unsent_ = {}; }
    } forget{this};
    driver_->resume(this);
    const auto is_through = [this] {
        return unsent_.empty() && !is_on_way_ && (has_sent_end_ || !is_ending_);
    };
    while (!failure_ && !is_through())
        co_await writable_.wait();
    // A peer that has heard all may answer and end before this runs again.
    if (is_through()) co_return Result<>{};
    co_return fail(*failure_);
}

Task<Result<>> Http2Body::write(Bytes data) {
    if (is_ending_) co_return fail(ErrorKind::BrokenPipe);
    if (data.empty()) co_return Result<>{};
    unsent_ = data;
    co_return co_await flush();
}

Task<Result<>> Http2Body::shutdown() {
    is_ending_ = true;
    co_return co_await flush();
}

}  // namespace torvale::http
