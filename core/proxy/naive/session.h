#pragma once

#include <memory>
#include <optional>
#include <string>

#include "http/tunnel.h"
#include "outbound/node_stack.h"
#include "quic/client.h"

namespace torvale::naive {

// A connection to the server, for any number of requests.
class Session {
  public:
    virtual ~Session() = default;

    virtual bool is_open() const = 0;  // for one more request
    virtual void close() = 0;          // all requests fail

    // For a connection to the destination. What is written and read are the bytes of that.
    virtual Task<Result<std::unique_ptr<http::SentRequest>>> ask(std::string destination,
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
