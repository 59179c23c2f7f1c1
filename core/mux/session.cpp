#include "mux/session.h"

#include <nghttp2/nghttp2.h>

#include <utility>

#include "http/http2_server.h"
#include "http/tunnel.h"
#include "mux/smux.h"
#include "mux/yamux.h"

namespace torvale {
namespace {

std::shared_ptr<FramedSession> make_framed(MuxProtocol protocol, std::unique_ptr<Stream> below,
                                           AcceptStream accept) {
    if (protocol == MuxProtocol::Smux)
        return std::make_shared<SmuxSession>(std::move(below), std::move(accept));
    return std::make_shared<YamuxSession>(std::move(below), std::move(accept));
}

class FramedClient final : public MuxSession, public std::enable_shared_from_this<FramedClient> {
  public:
    FramedClient(std::shared_ptr<FramedSession> session, const TaskScope& scope)
        : session_(std::move(session)), token_(scope.token().child()) {
        scope.with_token(token_).spawn_until_cancelled(FramedSession::run(session_));
    }
    ~FramedClient() override { token_.cancel(); }

    bool is_open() const override { return session_->is_open(); }
    size_t streams() const override { return session_->streams(); }
    bool may_stand_still() const override { return session_->may_stand_still(); }
    std::optional<size_t> most_streams() const override {
        return session_->stands_still() ? 0 : SIZE_MAX;
    }
    Clock::time_point last_heard() const override { return session_->last_heard(); }
    std::optional<Clock::time_point> silent_since() const override {
        return session_->silent_since();
    }
    Task<Result<std::unique_ptr<Stream>>> open() override {
        return session_->open(shared_from_this());
    }
    void close() override { token_.cancel(); }

  private:
    const std::shared_ptr<FramedSession> session_;
    const Token token_;
};

// Each stream is a request, whose answer has no head worth waiting for. Servers send it at once.
class Http2Client final : public MuxSession {
  public:
    Http2Client(std::unique_ptr<Stream> below, const TaskScope& scope)
        : connection_(http::Http2Connection::over(
              std::move(below), scope,
              http::Http2Connection::KeepAlive{.silence = std::chrono::seconds(30)},
              {{{NGHTTP2_SETTINGS_ENABLE_PUSH, 0},
                {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, 4 << 20},
                {NGHTTP2_SETTINGS_MAX_FRAME_SIZE, 32 << 10}},
               (1 << 30) + 65535})) {}

    bool is_open() const override { return connection_->is_open(); }
    size_t streams() const override { return connection_->streams(); }
    std::optional<size_t> most_streams() const override { return connection_->most_streams(); }
    Clock::time_point last_heard() const override { return connection_->last_heard(); }
    std::optional<Clock::time_point> silent_since() const override {
        return connection_->silent_since();
    }
    Task<Result<std::unique_ptr<Stream>>> open() override {
        co_return std::make_unique<http::Tunnel>(CO_TRY(co_await http::send(
            connection_, {.method = "CONNECT", .authority = "localhost", .has_body = true})));
    }
    void close() override { connection_->close(); }

  private:
    const std::shared_ptr<http::Http2Connection> connection_;
};

}  // namespace

std::shared_ptr<MuxSession> make_mux_session(MuxProtocol protocol, std::unique_ptr<Stream> below,
                                             TaskScope scope) {
    if (protocol == MuxProtocol::H2Mux)
        return std::make_shared<Http2Client>(std::move(below), scope);
    return std::make_shared<FramedClient>(make_framed(protocol, std::move(below), nullptr), scope);
}

Task<> serve_mux_session(MuxProtocol protocol, std::unique_ptr<Stream> below, AcceptStream accept) {
    if (protocol != MuxProtocol::H2Mux)
        return FramedSession::run(make_framed(protocol, std::move(below), std::move(accept)));
    return http::serve_http2(std::move(below),
                             [accept = std::move(accept)](auto exchange) {
                                 if (exchange->answer(200, {})) accept(std::move(exchange));
                             },
                             {.knows_client = true});
}

}  // namespace torvale
