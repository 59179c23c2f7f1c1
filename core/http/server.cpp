#include "http/server.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/character.h"
#include "base/percent.h"
#include "base/text.h"
#include "net/prefixed_stream.h"
#include "net/stream_reader.h"

namespace torvale::http {
namespace {

bool is_host(std::string_view text) {
    return std::ranges::all_of(text, [](char c) {
        return is_letter_or_digit(c) || std::string_view("!\"$%&'()*+,-.:;=[]_`{}~").contains(c);
    });
}

bool names_resource(const RequestHead& head) {
    return head.method == "CONNECT" || head.target.starts_with('/') || head.target == "*" ||
           head.target.contains("://");
}

// Of a head that can be read, as the status line says it; empty: there is none.
std::string_view fault_of(const RequestHead& head) {
    if (head.headers.count("Host") > 1 || !names_resource(head) ||
        !percent_decode_strict(path_of(head)))
        return "400 Bad Request";
    const auto host = head.headers.find("Host");
    if (host) return is_host(*host) ? "" : "400 Bad Request: malformed Host header";
    const bool needs_host = head.minor_version > 0 && head.method != "CONNECT";
    return needs_host ? "400 Bad Request: missing required Host header" : "";
}

std::string write_head(const Reply& reply, const BodyFraming& framing, bool keep_alive) {
    std::string head = fmt::format("HTTP/1.1 {} {}\r\n", reply.status, reason_of(reply.status));
    reply.headers.write_to(head);
    if (reply.status != 101) {
        write_framing(framing, head);
        if (!keep_alive) head += "Connection: close\r\n";
    }
    return head + "\r\n";
}

// What a client hears whose request can't be served, worded as the most common server words it: a
// listener that poses as a site is not to be told from one by its mistakes.
std::string refusal(const Result<RequestHead>& head, std::string_view unread) {
    std::string_view status = "400 Bad Request", text = status;
    if (!head) {
        const std::string_view line = unread.substr(0, unread.find_first_of("\r\n"));
        const size_t version = line.rfind(" HTTP/");
        if (version != line.npos && line.substr(version).size() == 9 && line[version + 6] != '1')
            status = text = "505 HTTP Version Not Supported: unsupported protocol version";
    } else if (const std::string_view fault = fault_of(*head); !fault.empty()) {
        status = text = fault;
    } else if (head->headers.has("Transfer-Encoding")) {
        status = "501 Not Implemented";
        text = "Unsupported transfer encoding";
    }
    return fmt::format(
        "HTTP/1.1 {}\r\nContent-Type: text/plain; charset=utf-8\r\n"
        "Connection: close\r\n\r\n{}",
        status, text);
}

bool wants_to_stay(const RequestHead& head) {
    if (head.headers.has_token("connection", "close")) return false;
    return head.minor_version > 0 || head.headers.has_token("connection", "keep-alive");
}

Task<Result<>> write_content(Stream* stream, ContentSource* content, const BodyFraming* framing) {
    const bool is_chunked = framing->form == BodyFraming::Form::Chunked;
    uint64_t left = framing->form == BodyFraming::Form::Sized ? framing->length : UINT64_MAX;
    for (;;) {
        Buffer piece = CO_TRY(co_await content->read());
        if (piece.empty()) break;
        if (piece.size() > left) co_return fail(ErrorKind::InvalidData, "more than was announced");
        left -= piece.size();
        if (is_chunked)
            CO_TRY(co_await write_chunk(stream, piece.data()));
        else
            CO_TRY(co_await stream->write_buffer(std::move(piece)));
    }
    if (is_chunked) co_return co_await write_last_chunk(stream, content->take_trailers());
    if (framing->form == BodyFraming::Form::Sized && left > 0)
        co_return fail(ErrorKind::UnexpectedEof);
    co_return Result<>{};
}

// A client that sends much ahead is held up. That it has left shows only as its answer is written.
Task<> client_left(StreamReader* reader) {
    constexpr size_t kMostAhead = 64 * 1024;
    while (reader->buffered().size() < kMostAhead)
        if (!co_await reader->more()) co_return;
    co_await Token().wait();
}

BodyFraming framing_of(const Reply& reply, const RequestHead& request) {
    using Form = BodyFraming::Form;
    if (reply.content) {
        if (const auto length = reply.content->length()) return {Form::Sized, *length};
        return {request.minor_version > 0 ? Form::Chunked : Form::UntilClose};
    }
    if (reply.status < 200 || reply.status == 204 || reply.status == 304) return {};
    return {Form::Sized, reply.body.size()};
}

Task<Result<>> write_reply(Stream* stream, StreamReader* reader, const BodyReader* request_body,
                           Reply* reply, const RequestHead* request, const BodyFraming* framing,
                           bool keep_alive) {
    std::string message = write_head(*reply, *framing, keep_alive);
    const bool left_out = request->method == "HEAD";
    const bool has_body = !reply->content && framing->form == BodyFraming::Form::Sized && !left_out;
    constexpr size_t kShort = 64 * 1024;  // leaves together with its head
    const bool is_long = has_body && reply->body.size() > kShort;
    if (has_body && !is_long) message += reply->body;
    CO_TRY(co_await stream->write(as_bytes(message)));
    if (is_long) co_return co_await stream->write(as_bytes(reply->body));
    if (!reply->content || left_out) co_return Result<>{};
    auto writing = write_content(stream, reply->content.get(), framing);
    if (!request_body->is_over()) co_return co_await std::move(writing);
    auto ended = co_await race(client_left(reader), std::move(writing));
    if (ended.index() == 0) co_return fail(ErrorKind::ConnectionReset);
    co_return std::get<1>(std::move(ended));
}

// What was left of a request's body stands before the next request. False: it is too much.
Task<bool> skip_rest(BodyReader* body, size_t most) {
    constexpr Clock::duration kSilence = std::chrono::seconds(1);
    const auto deadline = Clock::now() + std::chrono::seconds(10);
    for (size_t skipped = 0; skipped <= most;) {
        const auto rest =
            co_await timeout(std::min(kSilence, deadline - Clock::now()), body->read());
        if (!rest) co_return false;
        if (rest->empty()) co_return true;
        skipped += rest->size();
    }
    co_return false;
}

Task<Result<RequestHead>> next_head(StreamReader* reader, ServerLimits* limits) {
    const auto time = std::exchange(limits->first_head_time, {}).value_or(limits->head_time);
    auto head = timeout(time, read_request_head(reader, limits->head));
    if (!limits->stop) co_return co_await std::move(head);
    auto first = co_await race(std::move(head), limits->stop->wait());
    if (first.index() == 0) co_return std::get<0>(std::move(first));
    constexpr auto kFarewell = std::chrono::seconds(1);  // for a request that was on its way
    if (!co_await timeout(kFarewell, reader->need(1))) co_return fail(ErrorKind::Cancelled);
    co_return co_await timeout(limits->head_time, read_request_head(reader, limits->head));
}

}  // namespace

Task<Result<Buffer>> PieceSource::read() {
    while (const auto piece = co_await next())
        if (!piece->empty()) co_return Buffer::copy_of(as_bytes(*piece));
    co_return Buffer();
}

bool may_pass_on(const RequestHead& head) {
    return is_host(head.headers.find("Host").value_or("")) && !is_ambiguous(head) &&
           request_framing(head);
}

Task<> Request::client_left() const {
    return http::client_left(&connection);
}

Task<> serve_connection(std::unique_ptr<Stream> stream,
                        std::function<Task<Reply>(Request*)> handler, ServerLimits limits) {
    StreamReader reader(*stream);
    // Clients that mean another server send it whole uploads before they listen.
    const size_t most_to_skip = limits.passes_on ? 32 << 20 : 256 << 10;
    const auto tell = [&limits](const Error& error) {
        if (limits.ended) limits.ended(error);
    };
    for (;;) {
        auto head = co_await next_head(&reader, &limits);
        std::optional<BodyFraming> framing;
        // Old clients know no such thing.
        if (head && !limits.passes_on && head->minor_version == 0)
            head->headers.remove("Transfer-Encoding");
        if (head && (limits.passes_on ? may_pass_on(*head) : fault_of(*head).empty()))
            if (auto read = request_framing(*head)) framing = std::move(*read);
        if (!framing) {
            const bool has_left =
                !head && head.error().kind == ErrorKind::UnexpectedEof && reader.buffered().empty();
            if (!has_left)
                tell(head ? Error(ErrorKind::InvalidData, "a malformed request") : head.error());
            const bool is_http2 = as_text(reader.buffered()).starts_with("PRI * HTTP/2.0");
            const bool is_too_long = !head && reader.buffered().size() >= limits.head;
            const bool stays_silent = is_http2 || (is_too_long && !limits.passes_on);
            if (!stays_silent && (head || head.error().kind == ErrorKind::InvalidData)) {
                const std::string words = limits.passes_on
                                              ? "HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\n"
                                                "Connection: close\r\n\r\n"
                                              : refusal(head, as_text(reader.buffered()));
                (void)co_await stream->write(as_bytes(words));
                (void)co_await stream->shutdown();
            }
            co_return;
        }

        if (equal_ignoring_case(head->headers.find("expect").value_or(""), "100-continue"))
            if (const auto written =
                    co_await stream->write(as_bytes("HTTP/1.1 100 Continue\r\n\r\n"));
                !written)
                co_return tell(written.error());
        const bool has_body = framing->has_bytes();
        BodyReader body(reader, std::move(*framing));
        Request request{std::move(*head), body, reader};
        Reply reply;
        if (has_body) {
            reply = co_await handler(&request);
        } else {
            auto first = co_await race(handler(&request), client_left(&reader));
            if (first.index() == 1) co_return tell(ErrorKind::ConnectionReset);
            reply = std::get<0>(std::move(first));
        }

        if (reply.status == 0)
            co_return co_await reply.upgrade(with_prefix(reader.take_rest(), std::move(stream)));

        const BodyFraming reply_framing = framing_of(reply, request.head);
        const bool is_last = reply.headers.has_token("Connection", "close");
        if (is_last) reply.headers.remove("Connection");  // which is said anyway
        bool keep_alive = !is_last && wants_to_stay(request.head) &&
                          reply_framing.form != BodyFraming::Form::UntilClose &&
                          !(limits.stop && limits.stop->is_cancelled());
        // Some clients listen only when they have said all. Only then is it seen that one leaves.
        const bool reads_on = reply.content && reply.content->reads_request();
        const bool is_read =
            reply.status == 101 || (!reads_on && co_await skip_rest(&body, most_to_skip));
        if (!reads_on) keep_alive &= is_read;
        if (reply.content && !reads_on && !is_read)
            co_return co_await stream->break_off(std::chrono::seconds(1));
        const auto written = co_await write_reply(stream.get(), &reader, &body, &reply,
                                                  &request.head, &reply_framing, keep_alive);
        if (!written) {
            tell(written.error());
            co_return co_await stream->break_off(std::chrono::seconds(1));
        }
        if (reply.upgrade) {
            auto rest = reader.take_rest();
            co_return co_await reply.upgrade(with_prefix(std::move(rest), std::move(stream)));
        }
        if (!is_read) keep_alive &= co_await skip_rest(&body, most_to_skip);
        if (!keep_alive) {
            (void)co_await stream->shutdown();
            co_return;
        }
    }
}

}  // namespace torvale::http
