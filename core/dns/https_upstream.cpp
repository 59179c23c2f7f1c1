#include "dns/https_upstream.h"

#include <utility>

#include "async/race.h"
#include "dns/https_message.h"
#include "log/log.h"

namespace torvale::dns {
namespace {

constexpr size_t kMostIdle = 2;
constexpr std::string_view kTooLong = "length limit exceeded";
constexpr std::chrono::seconds kDialLimit{10};
constexpr http::Http2Connection::KeepAlive kKeepAlive{.silence = std::chrono::seconds(30),
                                                      .only_with_streams = true};

http::Headers headers() {
    http::Headers headers;
    headers.add("accept", "application/dns-message");
    return headers;
}

}  // namespace

HttpsUpstream::HttpsUpstream(http::Url server, std::shared_ptr<TlsConnector> tls,
                             std::shared_ptr<UpstreamDialer> dialer, TaskScope scope)
    : server_(std::move(server)),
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
    Connection kept = find();
    const WhenLate late{asker.deadline, [&] { drop(kept); }};
    FirstAnswer<Message> first{fail(ErrorKind::Other), false};
    if (kept.shared || kept.own) {
        first =
            co_await ask_kept(epoch_.within(ask(&kept, &query)), ask_anew(&kept, &query, asker));
        if (!first.answer) {
            log_debug("re-creating the DoH connection after {}", first.answer.error().text());
            drop(kept);
        } else if (!first.is_new) {
            keep(std::move(kept));
        }
    }
    if (!first.answer && !first.is_new)
        first.answer = co_await ask_anew(&kept, &query, std::move(asker));
    if (first.answer) first.answer->id = id;
    co_return std::move(first.answer);
}

// Over another connection than the old one.
Task<Result<Message>> HttpsUpstream::ask_anew(const Connection* old, const Message* query,
                                              Asker asker) {
    Connection connection{.epoch = epoch_.number()};
    if (shared_ != old->shared && shared_ && shared_->is_open())
        connection.shared = shared_;  // of somebody who was faster
    else
        connection = CO_TRY(co_await connect(old->shared, std::move(asker)));
    auto answer = co_await ask(&connection, query);
    drop(answer ? *old : connection);
    if (answer) keep(std::move(connection));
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

Task<Result<HttpsUpstream::Connection>> HttpsUpstream::connect(
    std::shared_ptr<http::Http2Connection> old, Asker asker) {
    const uint64_t epoch = epoch_.number();
    Connection made = CO_TRY(co_await epoch_.within(timeout(kDialLimit, dial(std::move(asker)))));
    made.epoch = epoch;
    if (made.shared) {
        // Several questions may have dialed at once; one connection is enough.
        if (shared_ != old && shared_ && shared_->is_open()) made.shared = shared_;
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
    co_return read_https_answer(*query,
                                CO_TRY(co_await fetch(connection, https_path(server_, *query))));
}

Task<Result<std::vector<uint8_t>>> HttpsUpstream::fetch(Connection* connection, std::string path) {
    const auto check = [this](const http::ResponseHead& head) {
        return check_https_status(std::to_string(head.status), name());
    };
    if (http::Client* client = connection->own.get()) {
        CO_TRY(check(CO_TRY(co_await client->ask("GET", std::move(path), headers()))));
        co_return co_await read_https_body([client] { return client->read_body(); }, kTooLong);
    }
    const auto stream = CO_TRY(connection->shared->ask({.method = "GET",
                                                        .scheme = "https",
                                                        .authority = server_.host_header(),
                                                        .path = std::move(path),
                                                        .headers = headers()}));
    CO_TRY(check(CO_TRY(co_await stream->head())));
    co_return co_await read_https_body([&stream] { return stream->read(); }, kTooLong);
}

}  // namespace torvale::dns
