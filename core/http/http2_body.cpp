#include "http/http2_body.h"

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

Task<> Http2Body::broken() {
    while (!failure_)
        co_await readable_.wait();
}

}  // namespace torvale::http
