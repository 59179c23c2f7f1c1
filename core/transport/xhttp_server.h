#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "async/task_scope.h"
#include "http/http2_server.h"
#include "http/server.h"
#include "transport/server_stream.h"
#include "transport/xhttp_check.h"
#include "transport/xhttp_sessions.h"

namespace torvale {

// Takes the requests of the xhttp transport that come to one listener, over whichever connections
// and versions of HTTP, and serves the streams that they make up. For the main loop.
class XhttpServer : public std::enable_shared_from_this<XhttpServer> {
  public:
    static Result<std::shared_ptr<XhttpServer>> make(const XhttpListener& options,
                                                     std::shared_ptr<XhttpSessions> sessions);
    XhttpServer(XhttpRules rules, std::shared_ptr<XhttpSessions> sessions);

    // Whether a request to this path, as it was sent, is for it.
    bool takes(std::string_view path) const;

    Task<http::Reply> answer(http::Request* request, TaskScope scope, ServeStream serve);
    Task<> answer(std::unique_ptr<http::Http2Exchange> exchange, TaskScope scope,
                  ServeStream serve);

  private:
    // A request whose answer has begun: what is read is the body of the one, what is written that
    // of the other.
    class Exchange;
    class Http1Exchange;
    class OwnHttp2Exchange;
    class Answers;  // to a session

    // What a request is served by once its answer has begun; an error is the answer.
    using Begun = std::function<Task<>(std::unique_ptr<Exchange>)>;
    std::expected<Begun, http::Reply> begin(const XhttpAsked& asked, const TaskScope& scope,
                                            ServeStream serve);
    static Task<> serve_http1(std::unique_ptr<Stream> stream, http::Headers headers,
                              http::BodyFraming framing, Begun begun);
    Task<> serve_upload(std::shared_ptr<XhttpSession> session, std::unique_ptr<Exchange> exchange,
                        bool pads);

    // Absent: the session has gone, and nobody waits for an answer.
    struct PacketSource {
        size_t head_size;
        std::function<Task<Result<Buffer>>()> read_body;
        std::function<void()> proven;  // as with `ServeStream`
    };
    Task<std::optional<http::Reply>> take_packet(XhttpAsked asked, PacketSource source,
                                                 TaskScope scope);

    const XhttpRules rules_;
    const std::shared_ptr<XhttpSessions> sessions_;
};

}  // namespace torvale
