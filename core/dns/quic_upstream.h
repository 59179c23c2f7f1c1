#pragma once

#include <memory>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "dial/session_slot.h"
#include "dns/upstream.h"
#include "dns/upstream_dialer.h"
#include "http/http3.h"
#include "http/url.h"
#include "quic/connection.h"
#include "tls/connector.h"

namespace torvale::dns {

// A server that is asked over QUIC. All questions share one connection, each on a stream of its
// own. What goes wrong with one of them ends none of the others.
class QuicUpstream : public Upstream {
  public:
    Task<Result<Message>> exchange(Message query, Asker asker) final;
    void drop_connections() final { session_.reset(); }

  protected:
    struct Session {
        std::shared_ptr<quic::Connection> connection;
        std::shared_ptr<http::Http3Client> http;  // null without HTTP

        bool is_open() const { return http ? http->is_open() : connection->is_open(); }
        void close() { connection->close(0); }
    };

    // How to reach the server. Shared connections run in `scope`.
    struct Way {
        Address server;
        std::shared_ptr<TlsConnector> tls;
        std::shared_ptr<UpstreamDialer> dialer;
        TaskScope scope;
        bool speaks_http;
    };

    explicit QuicUpstream(Way way)
        : way_(std::make_shared<const Way>(std::move(way))), session_(way_->scope, way_, dial) {}

    virtual Task<Result<Message>> ask(const Session* session, const Message* query) = 0;

    const std::shared_ptr<const Way> way_;

  private:
    Task<Result<Message>> ask_anew(std::shared_ptr<Session> old, const Message* query, Asker asker);
    static Task<Result<std::shared_ptr<Session>>> dial(std::shared_ptr<const Way> way,
                                                       DialContext context);
    static Task<Result<std::shared_ptr<Session>>> connect(std::shared_ptr<const Way> way,
                                                          Asker asker);

    SessionSlot<Session> session_;
};

// With the messages bare on their streams.
class BareQuicUpstream final : public QuicUpstream {
  public:
    BareQuicUpstream(Address server, std::shared_ptr<TlsConnector> tls,
                     std::shared_ptr<UpstreamDialer> dialer, TaskScope scope)
        : QuicUpstream({std::move(server), std::move(tls), std::move(dialer), std::move(scope),
                        /*speaks_http=*/false}) {}

    std::string name() const override { return "quic://" + way_->server.text(); }

  private:
    Task<Result<Message>> ask(const Session* session, const Message* query) override;
};

// With a request of HTTP/3 for each.
class Http3Upstream final : public QuicUpstream {
  public:
    Http3Upstream(http::Url server, std::shared_ptr<TlsConnector> tls,
                  std::shared_ptr<UpstreamDialer> dialer, TaskScope scope)
        : QuicUpstream({server.address(), std::move(tls), std::move(dialer), std::move(scope),
                        /*speaks_http=*/true}),
          url_(std::move(server)) {}

    std::string name() const override { return "https://" + way_->server.text(); }

  private:
    Task<Result<Message>> ask(const Session* session, const Message* query) override;

    const http::Url url_;
};

// One server that may be reached by HTTP/3 and by what came before. Both are tried until it is
// known which one answers first; one that fails later opens the question again.
std::shared_ptr<Upstream> with_fallback(std::shared_ptr<Upstream> http3,
                                        std::shared_ptr<Upstream> http2);

}  // namespace torvale::dns
