#pragma once

#include <memory>
#include <optional>
#include <string>

#include "http/http2_connection.h"
#include "outbound/node_stack.h"
#include "quic/client.h"

namespace torvale::naive {

// One that asks the server for a connection. What is written and read are the bytes of that, as
// soon as the server has accepted it.
class Request : public PassingStream {
  public:
    using PassingStream::PassingStream;

    virtual Task<Result<http::ResponseHead>> answer() = 0;  // once
};

// Whether the server hasn't even looked at a request that has failed so.
bool is_unseen(const Error& error);

// A connection to the server, for any number of requests.
class Session {
  public:
    virtual ~Session() = default;

    virtual bool is_open() const = 0;
    virtual void close() = 0;  // all requests fail

    virtual Task<Result<std::unique_ptr<Request>>> ask(std::string destination,
                                                       http::Headers headers) = 0;
};

// How sessions come about: over QUIC, or TLS on a stream.
struct Way {
    NodeServer server;
    http::Http2Connection::Greeting greeting;
    std::optional<quic::NodeOptions> quic;
    TaskScope scope;
};

Task<Result<std::shared_ptr<Session>>> connect(std::shared_ptr<const Way> way, DialContext context);

}  // namespace torvale::naive
