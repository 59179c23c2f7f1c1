#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "http/body.h"
#include "http/head.h"
#include "http/status.h"
#include "net/stream.h"

namespace torvale::http {

// A body that is sent as it comes into being.
class PieceSource {
  public:
    virtual ~PieceSource() = default;
    virtual Task<std::optional<std::string>> next() = 0;  // nothing: the end
};

struct Request {
    RequestHead head;
    BodyReader& body;
    StreamReader& connection;

    // Ends when the client has gone. Only for when the body has been read.
    Task<> client_left() const;
};

struct Reply {
    uint16_t status = 200;
    Headers headers;  // without those that say where the body ends
    std::string body;
    std::unique_ptr<PieceSource> pieces;  // in place of `body`

    // With status 101: takes over the connection. With status 0 it does so before anything is
    // answered or read of the request's body.
    std::move_only_function<Task<>(std::unique_ptr<Stream>)> upgrade;
};

struct ServerLimits {
    size_t head = 64 * 1024;
    std::chrono::seconds head_time{30};  // for each head to arrive; an idle client is dropped then
};

// Serves HTTP/1 on one connection until it ends. Requests are served one after another; the task
// that `handler` gives is dropped when the client leaves, unless the request has a body: then the
// handler has to look.
Task<> serve_connection(std::unique_ptr<Stream> stream,
                        std::function<Task<Reply>(Request*)> handler, ServerLimits limits = {});

}  // namespace torvale::http
