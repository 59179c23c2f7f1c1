#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "async/task_scope.h"
#include "dial/context.h"
#include "net/stream.h"
#include "transport/node_server.h"
#include "transport/xhttp_request.h"

namespace torvale {

// A request and its answer: what is written is the body of the one, what is read that of the other.
class XhttpExchange : public Stream {
  public:
    virtual Task<Result<uint16_t>> status() = 0;  // of the answer, when it comes; once
};

// Takes requests to one server, over connections that it keeps for further ones. For the main loop.
class XhttpCarrier {
  public:
    enum class Version : uint8_t { Http1, Http2, Http3 };
    struct Server {
        NodeServer node;
        Version version = Version::Http2;
        std::chrono::seconds keep_alive{0};  // 0: as usual
    };
    static std::shared_ptr<XhttpCarrier> make(const Server& server, const TaskScope& scope);

    virtual ~XhttpCarrier() = default;

    virtual Task<Result<std::unique_ptr<XhttpExchange>>> send(XhttpRequest request, bool has_body,
                                                              DialContext context) = 0;

    // The whole body at once. Gives the answer's status, having heard it to its end.
    virtual Task<Result<uint16_t>> post(XhttpRequest request, Bytes body, DialContext context);

    // How many requests there may be at a time. Absent until the server has said so, which may be
    // waited for.
    virtual std::optional<size_t> most_requests() const { return SIZE_MAX; }
    virtual Task<Result<>> settled(DialContext /*context*/) { return Result<>{}; }
    static constexpr size_t kUsualRequests = 100;

    virtual void close() = 0;
};

}  // namespace torvale
