#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "async/event.h"
#include "http/http2_body.h"
#include "http_head/head.h"

namespace torvale::http {

// One request of a client, to be answered: the head of the answer first, then its body.
class Http2Exchange final : public Http2Body {
  public:
    // As HTTP/1 writes it, with the host among the headers.
    const RequestHead& request() const { return request_; }

    // Without a body, that is the whole answer.
    Result<> answer(uint16_t status, const Headers& headers, bool has_body = true);

  private:
    friend class Http2Driver;

    Http2Exchange(std::shared_ptr<Http2Driver> driver, RequestHead request)
        : Http2Body(std::move(driver)), request_(std::move(request)) {}

    const RequestHead request_;
};

// Must not wait: it gives the request to a task.
using ServeHttp2 = std::function<void(std::unique_ptr<Http2Exchange>)>;

struct Http2Limits {
    // For a client to take what it is sent. Absent: it may be as slow as it likes.
    std::optional<std::chrono::seconds> stall{15};

    // Once cancelled, the connection ends with the requests that there are.
    std::optional<Token> stop = {};
};

// Serves HTTP/2 on one connection, preface included, until it ends or nothing is asked for half a
// minute. All requests in it end with this task.
Task<> serve_http2(std::unique_ptr<Stream> stream, ServeHttp2 serve, Http2Limits limits = {});

}  // namespace torvale::http
