#include "http/http2_server.h"

#include <utility>

#include "http/http2_driver.h"

namespace torvale::http {

Result<> Http2Exchange::answer(uint16_t status, const Headers& headers, bool has_body) {
    return driver_->answer(this, status, headers, has_body);
}

std::function<void()> Http2Exchange::proof() const {
    return [driver = std::weak_ptr(driver_)] {
        if (const auto there = driver.lock()) there->trust_client();
    };
}

Task<> serve_http2(std::unique_ptr<Stream> stream, ServeHttp2 serve, Http2Limits limits) {
    const auto ended = std::move(limits.ended);
    const auto driver =
        std::make_shared<Http2Driver>(std::move(stream), std::move(serve), std::move(limits));
    co_await Http2Driver::run(driver, driver->until_idle());
    if (ended && !driver->has_ended_well()) ended(*driver->failure());
}

}  // namespace torvale::http
