#pragma once

#include <memory>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "dns/network_epoch.h"
#include "dns/upstream.h"
#include "dns/upstream_dialer.h"
#include "http/client.h"
#include "http/http2_connection.h"
#include "http/url.h"
#include "tls/connector.h"

namespace torvale::dns {

// A server that speaks DNS over HTTP: over one HTTP/2 connection for all questions, or else over
// HTTP/1.1 connections with one question at a time.
class HttpsUpstream final : public Upstream {
  public:
    // `tls` is null for http. Shared connections run in `scope`.
    HttpsUpstream(http::Url server, std::shared_ptr<TlsConnector> tls,
                  std::shared_ptr<UpstreamDialer> dialer, TaskScope scope);

    Task<Result<Message>> exchange(Message query, Asker asker) override;
    std::string name() const override;
    void drop_connections() override;

  private:
    // One of the two, and since when it has been there.
    struct Connection {
        std::shared_ptr<http::Http2Connection> shared;
        std::unique_ptr<http::Client> own;
        uint64_t epoch = 0;
    };

    Connection find();
    Task<Result<Message>> ask_anew(const Connection* old, const Message* query, Asker asker);
    Task<Result<Connection>> connect(std::shared_ptr<http::Http2Connection> old, Asker asker);
    Task<Result<Connection>> dial(Asker asker);
    Task<Result<Message>> ask(Connection* connection, const Message* query);
    Task<Result<std::vector<uint8_t>>> fetch(Connection* connection, std::string query);
    void keep(Connection connection);
    void drop(const Connection& connection);

    const http::Url server_;
    const std::shared_ptr<TlsConnector> tls_;
    const std::shared_ptr<UpstreamDialer> dialer_;
    const TaskScope scope_;

    std::shared_ptr<http::Http2Connection> shared_;
    std::vector<std::unique_ptr<http::Client>> idle_;
    NetworkEpoch epoch_;
};

}  // namespace torvale::dns
