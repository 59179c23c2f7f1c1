#include "mitm/session/client_session.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "async/race.h"
#include "async/sync.h"
#include "base/text.h"
#include "http/date.h"
#include "http/http2_server.h"
#include "http/server.h"
#include "log/log.h"
#include "mitm/engine/running.h"
#include "mitm/exchange/exchange.h"
#include "mitm/exchange/head_edit.h"
#include "mitm/exchange/session.h"

namespace torvale::mitm {
namespace {

using http::Headers;

// Idle clients are sent away, and all once interception stops.
void tell_end(const Error& error) {
    if (error.kind == ErrorKind::TimedOut || error.kind == ErrorKind::Cancelled) return;
    log_debug("[MITM] client connection ended: {}", error.text());
}

using Tell = std::function<void(const Error&)>;

// Whoever notices first that a connection has failed: others fail by that.
Tell tell_end_once() {
    return [is_told = std::make_shared<bool>(false)](const Error& error) {
        if (!std::exchange(*is_told, true)) tell_end(error);
    };
}

// With a date, which servers should give, and without a length unless it is wanted.
Headers complete(const Headers& headers, bool with_length) {
    Headers all;
    for (const auto [name, value] : headers)
        if (with_length || !equal_ignoring_case(name, "Content-Length"))
            all.add(http::canonical_name(name), value);
    if (!all.has("Date")) all.add("Date", http::date_now());
    return all;
}

// A request's body on a connection that is the client's alone. Its end is where the client may
// leave without a word.
struct Http1Upload final : BodySource {
    struct End {
        bool is_there = false;
        bool is_malformed = false;  // and will never be there
        WaitList reached;
    };

    Http1Upload(http::BodyReader& b, Tell t) : body(b), tell(std::move(t)) {}

    Task<Result<Buffer>> read() override {
        auto piece = co_await body.read();
        if (!piece) tell(piece.error());
        end->is_malformed = !piece && piece.error().kind == ErrorKind::InvalidData;
        if (body.is_over()) {
            end->is_there = true;
            end->reached.wake_all();
        }
        co_return piece;
    }
    http::Trailers take_trailers() override { return body.trailers(); }

    http::BodyReader& body;
    const Tell tell;
    const std::shared_ptr<End> end = std::make_shared<End>();
};

struct Http1Download final : http::ContentSource {
    Http1Download(MessageBody b, std::optional<uint64_t> l) : body(std::move(b)), size(l) {}

    Task<Result<Buffer>> read() override { return body.read(); }
    std::optional<uint64_t> length() const override { return size; }
    http::Trailers take_trailers() override { return body.take_trailers(); }

    MessageBody body;
    const std::optional<uint64_t> size;
};

Task<> client_left(std::shared_ptr<Http1Upload::End> upload, const http::Request* request) {
    while (!upload->is_there)
        co_await upload->reached.wait();
    co_await request->client_left();
}

http::Reply hand_over(std::move_only_function<Task<>(std::unique_ptr<Stream>)> to) {
    http::Reply reply{.status = 0};
    reply.upgrade = std::move(to);
    return reply;
}

Task<> close(std::unique_ptr<Stream>) {
    co_return;
}

http::Reply reply_with(ServerAnswer answer, bool to_head) {
    const uint16_t status = answer.head.status;
    if (status == 0) return hand_over(std::move(answer.upgrade));
    http::Reply reply{.status = status};
    const bool has_content = status >= 200 && status != 204 && status != 304;
    reply.headers = complete(answer.head.headers, status == 304);
    if (has_content) {
        const auto length = to_head ? announced_length(answer.head.headers) : answer.body.length();
        reply.content = std::make_unique<Http1Download>(std::move(answer.body), length);
    }
    if (answer.upgrade) {
        reply.headers.add("Connection", "Upgrade");
        reply.upgrade = std::move(answer.upgrade);
    }
    return reply;
}

Task<http::Reply> answer(std::shared_ptr<Session> session, http::Request* request, Tell tell) {
    const bool to_head = request->head.method == "HEAD";
    ClientRequest asked{.head = request->head};
    std::optional<ServerAnswer> answer;
    if (request->body.is_over()) {
        answer = co_await run_exchange(std::move(session), std::move(asked));
    } else {
        auto upload = std::make_unique<Http1Upload>(request->body, tell);
        const auto end = upload->end;
        const bool has_length = !request->head.headers.has("Transfer-Encoding");
        asked.body = MessageBody(
            std::move(upload), has_length ? announced_length(request->head.headers) : std::nullopt);
        auto first = co_await race(run_exchange(std::move(session), std::move(asked)),
                                   client_left(end, request));
        if (end->is_malformed) co_return http::Reply{.status = 400};
        if (first.index() == 0)
            answer = std::get<0>(std::move(first));
        else
            tell(ErrorKind::ConnectionReset);
    }
    co_return answer ? reply_with(*std::move(answer), to_head) : hand_over(close);
}

using Http2Client = std::shared_ptr<http::Http2Exchange>;

struct Http2Upload final : BodySource {
    explicit Http2Upload(Http2Client c) : client(std::move(c)) {}

    Task<Result<Buffer>> read() override { return client->read(); }
    http::Trailers take_trailers() override {
        http::Trailers trailers;
        for (const auto [name, value] : client->trailers())
            trailers.emplace(name, value);
        return trailers;
    }

    const Http2Client client;
};

Task<Result<>> write_answer(Http2Client client, ServerAnswer answer) {
    const bool has_content = client->request().method != "HEAD" && !answer.body.is_empty();
    CO_TRY(client->answer(answer.head.status, complete(answer.head.headers, true), has_content));
    if (!has_content) co_return Result<>{};
    for (;;) {
        Buffer piece = CO_TRY(co_await answer.body.read());
        if (piece.empty()) break;
        CO_TRY(co_await client->write_buffer(std::move(piece)));
    }
    Headers trailers;
    for (const auto& [name, value] : answer.body.take_trailers())
        trailers.add(name, value);
    co_return co_await client->finish(std::move(trailers));
}

Task<> run(std::shared_ptr<Session> session, Http2Client client) {
    ClientRequest asked{.head = client->request(), .is_http2 = true};
    if (http::is_ambiguous(asked.head)) {
        (void)client->answer(400, {}, false);
        co_return;
    }
    if (!client->is_over())
        asked.body = MessageBody(std::make_unique<Http2Upload>(client),
                                 announced_length(asked.head.headers));
    auto answer = co_await run_exchange(std::move(session), std::move(asked));
    if (answer) (void)co_await write_answer(client, *std::move(answer));
}

// A stream without a whole answer is reset when it goes.
Task<> run_until_broken(std::shared_ptr<Session> session, Http2Client client) {
    (void)co_await race(run(std::move(session), client), client->broken());
}

}  // namespace

Task<> serve_http1(std::shared_ptr<Session> session, std::unique_ptr<Stream> client) {
    const Token stop = session->running->scope.token();
    const Tell tell = tell_end_once();
    const auto handler = [&](http::Request* request) { return answer(session, request, tell); };
    co_await http::serve_connection(
        std::move(client), handler,
        {.head = kLongestRequestHead, .stop = stop, .ended = tell, .passes_on = true});
}

Task<> serve_http2(std::shared_ptr<Session> session, std::unique_ptr<Stream> client) {
    struct Requests {
        TaskScope scope;
        ~Requests() { scope.token().cancel(); }
    } requests{session->running->scope.with_token(Token())};
    const auto serve = [&](std::unique_ptr<http::Http2Exchange> exchange) {
        requests.scope.spawn_until_cancelled(run_until_broken(session, std::move(exchange)));
    };
    co_await http::serve_http2(std::move(client), serve,
                               {.knows_client = true,
                                .most_streams = 200,
                                .stop = session->running->scope.token(),
                                .ended = tell_end});
}

}  // namespace torvale::mitm
