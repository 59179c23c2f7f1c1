/*
 * Carries one HTTP request from a client to its server and the answer back, over a pooled or a new
 * connection through the tunnel. forward() rewrites the request's head once and then makes
 * attempts in a loop. In each attempt two coroutines race: pass_answer() reads from the server and
 * writes to the client, while attend_to_client() sends the request's body and then watches the
 * client. They share one Attempt, whose flags help forward() to choose between repeating,
 * answering by itself, breaking off and keeping a connection.
 */
#include "proxy/http/exchange.h"

#include <algorithm>
#include <string>
#include <utility>

#include "async/race.h"
#include "net/pipe.h"
#include "net/prefixed_stream.h"
#include "net/relay.h"
#include "net/write_for.h"
#include "proxy/http/forward.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using Form = http::BodyFraming::Form;

constexpr auto kTlsLimit = 10s;

// The tunnel gets the far end of a pipe and its outcome isn't awaited here, so a server in the
// clear that can't be reached shows itself only when the near end is written or read.
Task<Result<std::unique_ptr<HttpUpstream>>> connect(HttpExchange* exchange,
                                                    const ForwardRequest* forward) {
    const bool is_secure = !forward->tls_name.empty();
    // Asked before the pipe is made, so that no tunnel is started for a request that can't go on.
    if (is_secure && !exchange->client.tls)
        co_return fail(ErrorKind::Unsupported, "TLS dialer unavailable");
    auto [near, far] = make_pipe();
    exchange->client.context->tunnel->handle_tcp(
        exchange->client.request(InboundKind::Http, exchange->identity, forward->destination),
        std::move(far));
    // The handshake runs through the tunnel, so its limit also covers the time the tunnel takes to
    // reach the server.
    if (is_secure)
        near = CO_TRY(co_await timeout(kTlsLimit, exchange->client.tls->connect(
                                                      std::move(near), forward->tls_name, {})))
                   .stream;
    co_return std::make_unique<HttpUpstream>(std::move(near));
}

Persistence persistence_of(Afterwards afterwards) {
    return afterwards == Afterwards::NextRequest ? Persistence::KeepAlive : Persistence::Close;
}

enum class Moved : uint8_t { All, SourceFailed, DestinationFailed };

// `client`: who sends it; null where he receives it.
Task<Moved> move_body(StreamReader* from, const http::BodyFraming* framing, Stream* to,
                      bool in_chunks, Stream* client) {
    http::BodyReader body(*from, *framing);
    // Without bytes neither this loop nor the last chunk below writes anything, whatever in_chunks
    // says.
    for (unsigned round = 1; framing->has_bytes(); ++round) {
        const auto data = co_await body.read();
        if (!data) co_return Moved::SourceFailed;
        // An empty piece is the end of the body. It must not reach write_chunk(), since a chunk of
        // length zero ends a chunked body.
        if (data->empty()) break;
        auto write = in_chunks ? http::write_chunk(to, data->data()) : to->write(data->data());
        const auto written =
            co_await (client ? write_for(*client, std::move(write)) : std::move(write));
        if (!written) co_return Moved::DestinationFailed;
        // With a fast source and destination the loop might hardly ever wait, so other tasks get
        // their turn after 32 pieces.
        if (round % 32 == 0) co_await Yield{};
    }
    // Trailers follow the last piece of a chunked body, so they can be asked for only after the
    // loop has read to the end.
    if (framing->has_bytes() && in_chunks && !co_await http::write_last_chunk(to, body.trailers()))
        co_return Moved::DestinationFailed;
    co_return Moved::All;
}

// One attempt to have a request answered.
struct Attempt {
    enum class End : uint8_t { Answered, Switched, NoAnswer, BadAnswer, ClientFailed };

    HttpExchange& exchange;
    HttpUpstream& upstream;
    // True from the start without a body, since forward() writes the head before the two
    // coroutines run.
    bool is_sent = !exchange.framing.has_bytes();  // the request as a whole
    bool is_heard = false;                         // something of an answer has come
    bool is_answering = false;                     // the client has got something of it
    // Concerns the server's connection, as `afterwards` does the client's. The defaults give up
    // both.
    bool is_reusable = false;
    Afterwards afterwards = Afterwards::Close;
};

// Passes interim answers over, but for the one that a client awaits before it sends its body.
Task<Result<http::ResponseHead>> read_answer_head(Attempt* attempt) {
    const http::RequestHead& request = attempt->exchange.request;
    const bool is_awaited = request.headers.has_token("Expect", "100-continue");
    size_t left = 10 * kLongestHead;  // for all of them, which else might never end
    for (;;) {
        // One head may have 1 MiB and all together 10 MiB: after interim heads of 9.5 MiB the next
        // one may have only 0.5 MiB.
        auto head = CO_TRY(co_await http::read_response_head(&attempt->upstream.reader,
                                                             std::min(left, kLongestHead)));
        // 101 is final in spite of its number, as the connection changes its protocol after it.
        if (head.status >= 200 || head.status == 101) co_return head;
        left -= head.size;
        attempt->is_heard = true;
        // This leaves is_answering false, so the proxy can still send a status of its own
        // afterwards. Once the body is sent, the client has no more use for the line.
        if (head.status == 100 && is_awaited && !attempt->is_sent)
            CO_TRY(co_await attempt->exchange.client.stream->write(
                as_bytes("HTTP/1.1 100 Continue\r\n\r\n")));
    }
}

// Whether either connection can be used again. The client may get the body in another form.
void decide_on_connections(Attempt& attempt, const http::ResponseHead& head, Form from_server,
                           const http::BodyFraming& to_client) {
    using enum Afterwards;
    // HTTP/1.1 keeps a connection unless told to close it, HTTP/1.0 closes it unless told to keep
    // it.
    const bool is_kept_by_server =
        head.status != 101 && !head.headers.has_token("Connection", "close") &&
        (head.minor_version > 0 || head.headers.has_token("Connection", "keep-alive"));
    // The defaults stay: with a part of the body still on its way, neither connection stands at
    // the start of a new message.
    if (!attempt.is_sent) return;
    if (attempt.exchange.upgrade) {
        attempt.afterwards = Close;
        return;
    }
    // Judged by the server's form, not the client's: a chunked answer to an HTTP/1.0 client closes
    // the client's connection, yet the server's can be used again.
    attempt.is_reusable = is_kept_by_server && from_server != Form::UntilClose;
    const bool has_end = to_client.form != Form::UntilClose;
    // A client that knows the length needn't care that the server closes. "Connection: close" with
    // a length of 5 still allows the next request, with chunks or a length of 0 it doesn't.
    const bool is_sized = to_client.form == Form::Sized && to_client.length > 0;
    attempt.afterwards = has_end && attempt.exchange.keep_alive && (is_kept_by_server || is_sized)
                             ? NextRequest
                             : Close;
}

Task<Attempt::End> pass_answer(Attempt* attempt) {
    using enum Attempt::End;
    const auto head = co_await read_answer_head(attempt);
    // NoAnswer means that not one byte has come, neither an interim head nor a part of one. Only
    // then may forward() repeat the request.
    if (!head)
        co_return attempt->is_heard || !attempt->upstream.reader.buffered().empty() ? BadAnswer
                                                                                    : NoAnswer;
    // The method is needed because an answer to HEAD has no body, even if its header lines give a
    // length.
    const auto framing = http::response_framing(*head, attempt->exchange.request.method);
    if (!framing) co_return BadAnswer;
    http::BodyFraming to_client = *framing;
    if (to_client.form == Form::Chunked && attempt->exchange.request.minor_version == 0)
        to_client.form = Form::UntilClose;  // HTTP/1.0 knows no chunks
    // Has to come before the head is written, which tells the client what was decided.
    decide_on_connections(*attempt, *head, framing->form, to_client);
    const bool upgrade = attempt->exchange.upgrade;
    const auto persistence = upgrade ? Persistence::Unsaid : persistence_of(attempt->afterwards);
    Stream* client = attempt->exchange.client.stream.get();
    // Set before the write, because even a failed write may have brought the client a part of the
    // head, and no second answer may follow that.
    attempt->is_answering = true;
    if (!co_await client->write(as_bytes(forward_response(*head, to_client, upgrade, persistence))))
        co_return ClientFailed;
    if (upgrade && head->status == 101) co_return Switched;
    const Moved moved = co_await move_body(&attempt->upstream.reader, &*framing, client,
                                           to_client.form == Form::Chunked, nullptr);
    // A server that fails in the middle of the body also ends here as ClientFailed: the client has
    // a part of the answer, and only a broken connection can tell it that the rest is missing.
    co_return moved == Moved::All ? Answered : ClientFailed;
}

// Sends the request's body, then watches for the end of the client. Returns only when it fails.
Task<Attempt::End> attend_to_client(Attempt* attempt) {
    using enum Attempt::End;
    StreamReader& reader = attempt->exchange.client.reader;
    if (!attempt->is_sent) {
        const http::BodyFraming& framing = attempt->exchange.framing;
        Stream* client = attempt->exchange.client.stream.get();
        // The body keeps the form it came in, which is also the one that forward_request() has
        // written into the head.
        const Moved moved = co_await move_body(&reader, &framing, attempt->upstream.stream.get(),
                                               framing.form == Form::Chunked, client);
        // The client's body couldn't be read to its end. If no answer has begun, forward() sends
        // the proxy's own status.
        if (moved == Moved::SourceFailed) co_return BadAnswer;
        // A failed write doesn't tell which side gave up. If the client is still there, the wait
        // goes on, so that pass_answer() can deliver what the server said before it stopped
        // reading.
        if (moved == Moved::DestinationFailed && co_await client->has_left())
            co_return ClientFailed;
        attempt->is_sent = moved == Moved::All;  // if not, the server may have its reasons
    }
    // What is there already is the next request, which can wait.
    if (reader.buffered().empty() && !co_await reader.more()) co_return ClientFailed;
    // Returning would end the race in forward(), so while the client stays, only pass_answer() may
    // decide it.
    Gate never;
    co_await never;
    std::unreachable();
}

// Both sides may have said something already that belongs to the new protocol.
Task<> relay(ProxyClient* client, std::unique_ptr<HttpUpstream> server) {
    (void)co_await relay_bidirectional(
        with_prefix(client->reader.take_rest(), std::move(client->stream)),
        with_prefix(server->reader.take_rest(), std::move(server->stream)),
        std::make_shared<NoCount>(), Token());
}

// May be sent again when nobody knows whether the server has seen it.
bool is_repeatable(const http::RequestHead& request) {
    const std::string& method = request.method;
    // These methods change nothing on the server, and a key lets it recognise a repeated request.
    // PUT and DELETE without a key aren't repeated.
    return method == "GET" || method == "HEAD" || method == "TRACE" || method == "OPTIONS" ||
           request.headers.has("Idempotency-Key") || request.headers.has("X-Idempotency-Key");
}

}  // namespace

// The head announces `afterwards`, so the caller has to treat the connection accordingly.
Task<Result<>> answer_with_status(ProxyClient* client, uint8_t minor_version, uint16_t status,
                                  Afterwards afterwards) {
    const std::string answer = status_response(minor_version, status, persistence_of(afterwards));
    co_return co_await timeout(kHandshakeLimit, client->stream->write(as_bytes(answer)));
}

Task<Result<Afterwards>> forward(HttpExchange exchange) {
    const uint8_t version = exchange.request.minor_version;
    const auto request = forward_request(exchange.request, exchange.framing, exchange.upgrade);
    const uint16_t own_status = request ? 502 : request.error();
    // Skipped when the request couldn't be rewritten. A further round needs may_repeat, so each
    // one uses up a pooled connection, and an attempt on a new one is the last.
    while (request) {
        const HttpUpstreams::Key server(request->destination, !request->tls_name.empty());
        std::unique_ptr<HttpUpstream> upstream;
        if (!exchange.upgrade) upstream = co_await exchange.upstreams.take(server);
        // A pooled connection may have been closed by the server in the meantime, which is no
        // fault of the request. A body rules out repeating, because it is read from the client
        // only once.
        const bool may_repeat = upstream && !exchange.framing.has_bytes();
        if (!upstream) {
            auto connected = co_await connect(&exchange, &*request);
            if (!connected) break;
            upstream = std::move(*connected);
        }
        // A head that wasn't written as a whole counts as unseen, so is_repeatable() isn't asked
        // here.
        if (!co_await upstream->stream->write(as_bytes(request->head))) {
            if (may_repeat) continue;
            break;
        }
        // Holds references to the exchange and the upstream, so neither may be moved away before
        // the race is over.
        Attempt attempt{exchange, *upstream};
        const auto ended = co_await race(pass_answer(&attempt), attend_to_client(&attempt));
        const auto end = ended.index() == 0 ? std::get<0>(ended) : std::get<1>(ended);
        if (end == Attempt::End::Switched) {
            co_await relay(&exchange.client, std::move(upstream));
            co_return Afterwards::Nothing;
        }
        // Whoever hasn't got everything shall know it.
        if (end != Attempt::End::Answered || !attempt.is_sent)
            co_await upstream->stream->break_off(0s);
        if (end == Attempt::End::Answered) {
            // is_reusable implies is_sent, so a connection that was broken off above never gets
            // back into the pool.
            if (attempt.is_reusable) exchange.upstreams.give_back(server, std::move(upstream));
            co_return attempt.afterwards;
        }
        // After the first bytes of an answer a status of the proxy's own would land in the middle
        // of it.
        if (end == Attempt::End::ClientFailed || attempt.is_answering) {
            co_await exchange.client.stream->break_off(kHandshakeLimit);
            co_return fail(ErrorKind::BrokenPipe);
        }
        // For example, a GET that a pooled connection left without a byte is tried again, while a
        // POST without a key gets a 502.
        if (end != Attempt::End::NoAnswer || !may_repeat || !is_repeatable(exchange.request)) break;
    }
    // An upgrade gets no status from here; the error goes to the caller instead.
    if (exchange.upgrade) co_return fail(ErrorKind::ConnectionRefused);
    CO_TRY(co_await answer_with_status(&exchange.client, version, own_status,
                                       exchange.after_own_answer));
    co_return exchange.after_own_answer;
}

}  // namespace torvale
