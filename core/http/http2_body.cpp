#include "http/http2_body.h"

#include <utility>

#include "http/http2_driver.h"

namespace torvale::http {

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
