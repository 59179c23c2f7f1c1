#include "http/http2_body.h"

#include <algorithm>
#include <utility>

#include "http/http2_driver.h"

namespace torvale::http {
namespace {

constexpr size_t kOrdinaryHead = 16 * 1024;
constexpr size_t kLongHeads = 64 * 1024 * 1024;

}  // namespace

bool LongHead::grow(size_t head) {
    const size_t more = head - std::min(head, kOrdinaryHead + size_);
    if (more > kLongHeads - std::min<size_t>(kLongHeads, all_)) return false;
    size_ += more;
    all_ += more;
    return true;
}

Http2Body::~Http2Body() {
    driver_->forget(this);
}

void Http2Body::wants_turn() {
    driver_->resume(this);
}

void Http2Body::consumed(size_t bytes) {
    driver_->consumed(this, bytes);
}

Task<Result<>> Http2Body::finish(Headers trailers) {
    own_trailers_ = std::move(trailers);
    return shutdown();
}

void Http2Body::ignore() {
    is_ignored_ = true;
    driver_->drop_received(this);
}

Task<> Http2Body::broken() {
    while (!failure_)
        co_await readable_.wait();
}

}  // namespace torvale::http
