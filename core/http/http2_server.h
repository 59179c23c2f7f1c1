#pragma once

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

    // To be called once the client has shown who it is, which then holds for its whole connection.
    std::function<void()> proof() const;

  private:
    friend class Http2Driver;

    Http2Exchange(std::shared_ptr<Http2Driver> driver, RequestHead request)
        : Http2Body(std::move(driver)), request_(std::move(request)) {}

    const RequestHead request_;
};

// Must not wait: it gives the request to a task.
using ServeHttp2 = std::function<void(std::unique_ptr<Http2Exchange>)>;

// What clients may fill with a request's head, over HTTP/1 as well where they carry data there.
inline constexpr size_t kLongestRequestHead = 1'052'672;

struct Http2Limits {
    // Strangers have to take what they are sent within 15 seconds, and fill a megabyte at most with
    // what nobody reads. Others may be as slow as they like, and one stream of theirs is in no
    // other's way.
    bool knows_client = false;

    uint32_t most_streams = 250;

    // Once cancelled, the connection ends with the requests that there are.
    std::optional<Token> stop = {};

    std::function<void(const Error&)> ended = {};  // hears of an error at the end
};

// Serves HTTP/2 on one connection, preface included, until it ends or nothing is asked for half a
// minute. All requests in it end with this task.
Task<> serve_http2(std::unique_ptr<Stream> stream, ServeHttp2 serve, Http2Limits limits = {});

}  // namespace torvale::http
