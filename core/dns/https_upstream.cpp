#include "dns/https_upstream.h"

#include <fmt/format.h>

#include <functional>
#include <utility>

#include "async/race.h"
#include "base/base64.h"
#include "log/log.h"

namespace torvale::dns {
namespace {

constexpr size_t kMostIdle = 2;
constexpr std::chrono::seconds kDialLimit{10};
constexpr size_t kLongestAnswer = UINT16_MAX;
constexpr http::Http2Connection::KeepAlive kKeepAlive{.silence = std::chrono::seconds(30),
                                                      .only_with_streams = true};

http::Headers headers() {
    http::Headers headers;
    headers.add("accept", "application/dns-message");
    return headers;
}

http::Url without_query(http::Url url) {
    url.path = url.path.substr(0, url.path.find('?'));
    if (url.path.empty()) url.path = "/";
    return url;
}

Task<Result<std::vector<uint8_t>>> read_all(std::function<Task<Result<Buffer>>()> read) {
    std::vector<uint8_t> body;
    for (;;) {
        const Buffer piece = CO_TRY(co_await read());
        if (piece.empty()) co_return body;
        if (body.size() + piece.size() > kLongestAnswer)
            co_return fail(ErrorKind::Other, "length limit exceeded");
        body.insert(body.end(), piece.data().begin(), piece.data().end());
    }
}

}  // namespace

HttpsUpstream::HttpsUpstream(http::Url server, std::shared_ptr<TlsConnector> tls,
                             std::shared_ptr<UpstreamDialer> dialer, TaskScope scope)
    : server_(without_query(std::move(server))),
      tls_(std::move(tls)),
      dialer_(std::move(dialer)),
      scope_(std::move(scope)) {}

std::string HttpsUpstream::name() const {
    return (server_.tls ? "https://" : "http://") + server_.address().text();
}

void HttpsUpstream::drop_connections() {
    epoch_.end();
    shared_.reset();
    idle_.clear();
}

Task<Result<Message>> HttpsUpstream::exchange(Message query, Asker asker) {
    const uint16_t id = std::exchange(query.id, 0);  // so that caches on the way can do their work
    Connection connection = find();
    Result<Message> answer = fail(ErrorKind::Other);
    if (connection.shared || connection.own) {
        answer = co_await timeout(kPatience, ask(&connection, &query));
        if (!answer) {
            log_debug("re-creating the DoH connection after {}", answer.error().text());
            drop(connection);
            connection = find();  // of somebody who was faster
        }
    }
    if (!answer) {
        if (!connection.shared) connection = CO_TRY(co_await connect(std::move(asker)));
        answer = co_await ask(&connection, &query);
        if (!answer) drop(connection);
    }
    if (!answer) co_return answer;
    keep(std::move(connection));
    answer->id = id;
    co_return answer;
}

HttpsUpstream::Connection HttpsUpstream::find() {
    Connection found{.epoch = epoch_.number()};
    if (shared_ && !shared_->is_open()) shared_.reset();
    if (!idle_.empty()) {
        found.own = std::move(idle_.back());
        idle_.pop_back();
    } else {
        found.shared = shared_;
    }
    return found;
}

void HttpsUpstream::keep(Connection connection) {
    if (connection.own && connection.epoch == epoch_.number() && idle_.size() < kMostIdle)
        idle_.push_back(std::move(connection.own));
}

// What has waited for longer than a connection that failed is hardly better.
void HttpsUpstream::drop(const Connection& connection) {
    if (connection.own) idle_.clear();
    if (connection.shared && connection.shared == shared_) shared_.reset();
}

Task<Result<HttpsUpstream::Connection>> HttpsUpstream::connect(Asker asker) {
    const uint64_t epoch = epoch_.number();
    Connection made = CO_TRY(co_await epoch_.connect(timeout(kDialLimit, dial(std::move(asker)))));
    made.epoch = epoch;
    if (made.shared) {
        // Several questions may have dialed at once; one connection is enough.
        if (shared_ && shared_->is_open()) made.shared = shared_;
        shared_ = made.shared;
    }
    co_return made;
}

Task<Result<HttpsUpstream::Connection>> HttpsUpstream::dial(Asker asker) {
    auto stream = CO_TRY(co_await dialer_->dial_tcp(server_.address(), std::move(asker)));
    std::string protocol;
    if (tls_) {
        auto secured = CO_TRY(co_await tls_->connect(std::move(stream), server_.host, {}));
        stream = std::move(secured.stream);
        protocol = std::move(secured.alpn);
    }
    Connection connection;
    if (protocol == "h2")
        connection.shared = http::Http2Connection::over(std::move(stream), scope_, kKeepAlive);
    else
        connection.own = http::Client::over(std::move(stream), server_);
    co_return connection;
}

Task<Result<Message>> HttpsUpstream::ask(Connection* connection, const Message* query) {
    const std::string text = to_base64(encode(*query), Base64::UrlSafe);
    const auto body = CO_TRY(co_await fetch(connection, server_.path + "?dns=" + text));
    Message answer = CO_TRY(decode(body));
    if (answer.id != query->id)
        co_return fail(ErrorKind::InvalidData, "dns response id does not match its query");
    if (!is_answer_to(*query, answer))
        co_return fail(ErrorKind::InvalidData, "dns response does not match its query");
    co_return answer;
}

Task<Result<std::vector<uint8_t>>> HttpsUpstream::fetch(Connection* connection, std::string path) {
    const auto check = [this](const http::ResponseHead& head) -> Result<> {
        if (head.status == 200) return {};
        return fail(ErrorKind::Other,
                    fmt::format("expected status 200, got {} from {}", head.status, name()));
    };
    if (http::Client* client = connection->own.get()) {
        CO_TRY(check(CO_TRY(co_await client->ask("GET", std::move(path), headers()))));
        co_return co_await read_all([client] { return client->read_body(); });
    }
    const auto stream = CO_TRY(connection->shared->ask({.method = "GET",
                                                        .scheme = "https",
                                                        .authority = server_.host_header(),
                                                        .path = std::move(path),
                                                        .headers = headers()}));
    CO_TRY(check(CO_TRY(co_await stream->head())));
    co_return co_await read_all([&stream] { return stream->read(); });
}

}  // namespace torvale::dns
