#include "http/server.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <utility>

#include "async/race.h"
#include "base/text.h"
#include "net/prefixed_stream.h"
#include "net/stream_reader.h"

namespace torvale::http {
namespace {

bool names_its_host(const RequestHead& head) {
    const auto host = head.headers.find("Host");
    if (!host) return head.minor_version == 0;
    return std::ranges::all_of(*host, [](unsigned char c) {
        return std::isalnum(c) || std::string_view("!$%&'()*+,-.:;=[]_~").contains(c);
    });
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
    } else if (!names_its_host(*head)) {
        status = text = head->headers.has("Host") ? "400 Bad Request: malformed Host header"
                                                  : "400 Bad Request: missing required Host header";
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
    if (head.minor_version == 0) return head.headers.has_token("connection", "keep-alive");
    return !head.headers.has_token("connection", "close");
}

Task<Result<>> write_pieces(Stream* stream, PieceSource* pieces, bool chunked) {
    while (auto piece = co_await pieces->next()) {
        if (piece->empty()) continue;
        if (chunked)
            CO_TRY(co_await write_chunk(stream, as_bytes(*piece)));
        else
            CO_TRY(co_await stream->write(as_bytes(*piece)));
    }
    if (chunked) co_return co_await write_last_chunk(stream);
    co_return Result<>{};
}

// Ends when the client sends more ahead than any client has reason to, too.
Task<> client_left(StreamReader* reader) {
    constexpr size_t kMostAhead = 64 * 1024;
    while (reader->buffered().size() < kMostAhead && co_await reader->more()) {
    }
}

// A connection that is closed over bytes that nobody has read breaks, and the last answer is lost
// with it.
Task<> read_on(StreamReader* reader) {
    for (;;) {
        const auto data = co_await reader->read(SIZE_MAX);
        if (!data || data->empty()) co_return;
        co_await Yield{};
    }
}

Task<Result<>> write_reply(Stream* stream, StreamReader* reader, Reply* reply,
                           const RequestHead* request, bool keep_alive) {
    BodyFraming framing;
    const bool has_body = reply->status >= 200 && reply->status != 204 && reply->status != 304;
    if (reply->pieces) {
        const bool chunked = request->minor_version > 0;
        framing.form = chunked ? BodyFraming::Form::Chunked : BodyFraming::Form::UntilClose;
    } else if (has_body) {
        framing = {.form = BodyFraming::Form::Sized, .length = reply->body.size()};
    }
    std::string message = write_head(*reply, framing, keep_alive);
    const bool left_out = request->method == "HEAD";
    if (!reply->pieces && has_body && !left_out) message += reply->body;
    CO_TRY(co_await stream->write(as_bytes(message)));
    if (!reply->pieces || left_out) co_return Result<>{};
    const bool chunked = framing.form == BodyFraming::Form::Chunked;
    auto ended =
        co_await race(client_left(reader), write_pieces(stream, reply->pieces.get(), chunked));
    if (ended.index() == 0) co_return fail(ErrorKind::ConnectionReset);
    co_return std::get<1>(std::move(ended));
}

}  // namespace

Task<> Request::client_left() const {
    return http::client_left(&connection);
}

Task<> serve_connection(std::unique_ptr<Stream> stream,
                        std::function<Task<Reply>(Request*)> handler, ServerLimits limits) {
    StreamReader reader(*stream);
    for (;;) {
        auto head = co_await timeout(limits.head_time, read_request_head(&reader, limits.head));
        std::optional<BodyFraming> framing;
        if (head && names_its_host(*head))
            if (auto read = request_framing(*head)) framing = std::move(*read);
        if (!framing) {
            const bool is_http2 = as_text(reader.buffered()).starts_with("PRI * HTTP/2.0");
            if (!is_http2 && (head || head.error().kind == ErrorKind::InvalidData)) {
                (void)co_await stream->write(as_bytes(refusal(head, as_text(reader.buffered()))));
                (void)co_await stream->shutdown();
            }
            co_return;
        }

        if (equal_ignoring_case(head->headers.find("expect").value_or(""), "100-continue"))
            if (!co_await stream->write(as_bytes("HTTP/1.1 100 Continue\r\n\r\n"))) co_return;
        const bool has_body = framing->has_bytes();
        BodyReader body(reader, std::move(*framing));
        Request request{std::move(*head), body, reader};
        Reply reply;
        if (has_body) {
            reply = co_await handler(&request);
        } else {
            auto first = co_await race(handler(&request), client_left(&reader));
            if (first.index() == 1) co_return;
            reply = std::get<0>(std::move(first));
        }

        if (reply.status == 0)
            co_return co_await reply.upgrade(with_prefix(reader.take_rest(), std::move(stream)));

        // What the handler left of the body stands before the next request.
        bool is_read = true;
        bool keep_alive =
            wants_to_stay(request.head) && !(reply.pieces && request.head.minor_version == 0);
        if (reply.status != 101) {
            constexpr size_t kMostToSkip = 256 * 1024;
            size_t skipped = 0;
            for (;;) {
                const auto rest = co_await timeout(std::chrono::seconds(1), body.read());
                if (rest && rest->empty()) break;
                if (!rest || (skipped += rest->size()) > kMostToSkip) {
                    keep_alive = is_read = false;
                    break;
                }
            }
        }
        const auto written =
            co_await write_reply(stream.get(), &reader, &reply, &request.head, keep_alive);
        if (!written) co_return;
        if (reply.upgrade) {
            auto rest = reader.take_rest();
            co_return co_await reply.upgrade(with_prefix(std::move(rest), std::move(stream)));
        }
        if (!keep_alive) {
            (void)co_await stream->shutdown();
            if (!is_read) (void)co_await timeout(std::chrono::seconds(2), read_on(&reader));
            co_return;
        }
    }
}

}  // namespace torvale::http
