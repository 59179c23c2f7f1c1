#pragma once

#include <cstdint>

#include "async/task.h"
#include "base/error.h"
#include "http/body.h"
#include "http/head.h"
#include "proxy/http/upstream.h"
#include "server/access.h"
#include "server/proxy_client.h"

namespace torvale {

// What becomes of the client's connection after an answer. `Nothing`: it was given away and has
// ended.
enum class Afterwards : uint8_t { NextRequest, Close, Nothing };

// A request that goes to its server through the tunnel instead of being tunnelled itself.
struct HttpExchange {
    ProxyClient& client;
    Identity identity;
    HttpUpstreams& upstreams;
    http::RequestHead request;
    http::BodyFraming framing;
    bool upgrade;                 // the client asks to go on with another protocol
    bool keep_alive;              // as the client wishes
    Afterwards after_own_answer;  // when the proxy itself has to answer
};

// The answer reaches the client even while the request's body is still being sent. For a server
// that fails the proxy answers itself. An upgrade lasts to the end of the connection.
Task<Result<Afterwards>> forward(HttpExchange exchange);

Task<Result<>> answer_with_status(ProxyClient* client, uint8_t minor_version, uint16_t status,
                                  Afterwards afterwards);

}  // namespace torvale
