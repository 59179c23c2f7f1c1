#include "dns/quic_upstream.h"

#include <fmt/format.h>

#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "dns/https_message.h"
#include "dns/network_epoch.h"
#include "dns/stream_message.h"
#include "log/log.h"
#include "quic/client.h"

namespace torvale::dns {
namespace {

constexpr std::chrono::seconds kDialLimit{10};

// Of two ways to one server, the one that works.
class FallbackUpstream final : public Upstream {
  public:
    FallbackUpstream(std::shared_ptr<Upstream> http3, std::shared_ptr<Upstream> http2)
        : http3_(std::move(http3)), http2_(std::move(http2)) {}

    Task<Result<Message>> exchange(Message query, Asker asker) override {
        const auto preferred = preferred_;
        const uint64_t decision = decision_;
        if (!preferred) co_return co_await ask_both(std::move(query), std::move(asker));
        const WhenLate late{asker.deadline, [&] { decide(decision, nullptr); }};
        auto answer = co_await preferred->exchange(query, asker);
        if (answer) co_return answer;
        decide(decision, nullptr);
        if (preferred == http2_) co_return answer;
        log_debug("{} fell back to HTTP/2 after {}", http3_->name(), answer.error().text());
        co_return co_await http2_->exchange(std::move(query), std::move(asker));
    }

    std::string name() const override { return http2_->name(); }

    void drop_connections() override {
        http3_->drop_connections();
        http2_->drop_connections();
        decide(decision_, nullptr);
    }

  private:
    Task<Result<Message>> ask_both(Message query, Asker asker) {
        const uint64_t decision = decision_;
        TaskSet<Result<Message>> ways;
        ways.start(http3_->exchange(query, asker));
        ways.start(http2_->exchange(std::move(query), std::move(asker)));
        for (;;) {
            auto [number, answer] = co_await ways.next();
            if (answer) decide(decision, number == 0 ? http3_ : http2_);
            if (answer || !ways.is_owed()) co_return std::move(answer);
        }
    }

    // Unless another question has decided meanwhile, or the network has changed.
    void decide(uint64_t seen, std::shared_ptr<Upstream> preferred) {
        if (seen != decision_) return;
        ++decision_;
        preferred_ = std::move(preferred);
    }

    const std::shared_ptr<Upstream> http3_;
    const std::shared_ptr<Upstream> http2_;
    std::shared_ptr<Upstream> preferred_;  // null: it is open which one
    uint64_t decision_ = 0;
};

}  // namespace

Task<Result<Message>> QuicUpstream::exchange(Message query, Asker asker) {
    const uint16_t id = std::exchange(query.id, 0);
    CO_TRY(way_->dialer->refuse_circle(asker));  // it would wait for itself
    FirstAnswer<Message> first{fail(ErrorKind::Other), false};
    const auto kept = session_.current();
    if (kept) first = co_await ask_kept(ask(kept.get(), &query), ask_anew(kept, &query, asker));
    if (!first.answer && !first.is_new)
        first.answer = co_await ask_anew(kept, &query, std::move(asker));
    if (first.answer) first.answer->id = id;
    co_return std::move(first.answer);
}

// Over another session than `old`, which others may go on using until that is there.
Task<Result<Message>> QuicUpstream::ask_anew(std::shared_ptr<Session> old, const Message* query,
                                             Asker asker) {
    const auto session = CO_TRY(co_await session_.acquire(
        {.chain = asker.chain, .deadline = asker.deadline, .purpose = asker.purpose}, old));
    auto answer = co_await ask(session.get(), query);
    if (!answer)
        session_.discard(session);  // it closes when the other questions have their answers
    co_return answer;
}

Task<Result<std::shared_ptr<QuicUpstream::Session>>> QuicUpstream::dial(
    std::shared_ptr<const Way> way, DialContext context) {
    return timeout(kDialLimit, connect(std::move(way), {.purpose = context.purpose,
                                                        .chain = std::move(context.chain)}));
}

Task<Result<std::shared_ptr<QuicUpstream::Session>>> QuicUpstream::connect(
    std::shared_ptr<const Way> way, Asker asker) {
    Result<std::shared_ptr<quic::Connection>> connection = fail(ErrorKind::NotFound);
    for (const SocketAddress& address :
         CO_TRY(co_await way->dialer->addresses_of(way->server, asker))) {
        auto socket = co_await way->dialer->open_encrypted_udp(address, asker);
        connection =
            socket ? co_await quic::connect(std::move(*socket), address,
                                            {.tls = way->tls, .host = way->server.host_text()}, {},
                                            way->scope)
                   : fail(socket.error());
        if (connection) break;
    }
    CO_TRY(connection);
    std::shared_ptr<http::Http3Client> http;
    if (way->speaks_http)
        http = CO_TRY(co_await http::Http3Client::start(*connection, {}, way->scope));
    co_return std::make_shared<Session>(std::move(*connection), std::move(http));
}

Task<Result<Message>> BareQuicUpstream::ask(const Session* session, const Message* query) {
    const auto stream = CO_TRY(co_await session->connection->open());
    CO_TRY(co_await write_message(stream.get(), encode(*query)));
    CO_TRY(co_await stream->shutdown());  // a server may wait for it
    StreamReader reader(*stream);
    const std::vector<uint8_t> bytes = CO_TRY(co_await read_message(&reader));
    if (bytes.empty()) co_return fail(ErrorKind::InvalidData, "empty DoQ response");
    Message answer = CO_TRY(decode(bytes));
    if (!is_answer_to(*query, answer))
        co_return fail(ErrorKind::InvalidData, "dns response does not match its query");
    co_return answer;
}

Task<Result<Message>> Http3Upstream::ask(const Session* session, const Message* query) {
    http::Headers head;
    head.add(":method", "GET");
    head.add(":scheme", "https");
    head.add(":authority", url_.host_header());
    head.add(":path", https_path(url_, *query));
    head.add("accept", "application/dns-message");
    const auto stream = CO_TRY(co_await session->http->request(std::move(head))).stream;
    CO_TRY(co_await stream->shutdown());
    const http::Headers answer = CO_TRY(co_await stream->receive_fields());
    CO_TRY(check_https_status(answer.find(":status").value_or(""), name()));
    co_return read_https_answer(
        *query, CO_TRY(co_await read_https_body([&stream] { return stream->read(); },
                                                "DoH3 response body too large")));
}

std::shared_ptr<Upstream> with_fallback(std::shared_ptr<Upstream> http3,
                                        std::shared_ptr<Upstream> http2) {
    return std::make_shared<FallbackUpstream>(std::move(http3), std::move(http2));
}

}  // namespace torvale::dns
