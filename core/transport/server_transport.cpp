#include "transport/server_transport.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "async/race.h"
#include "base/base64.h"
#include "base/percent.h"
#include "base/text.h"
#include "http/http2_server.h"
#include "http/server.h"
#include "net/prefixed_stream.h"
#include "net/stream_reader.h"
#include "transport/grpc_client.h"
#include "transport/grpc_stream.h"
#include "transport/web_answer.h"
#include "transport/websocket.h"
#include "transport/xhttp_server.h"

namespace torvale {
namespace {

constexpr auto kHeadLimit = std::chrono::seconds(15);  // for the first request to arrive
constexpr std::string_view kHttp2Preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

// Whether a request's path leads to the listener's. One that ends in "/" takes all that is below
// it, too.
bool leads_to(std::string_view listener, std::string_view path) {
    const bool takes_more = listener.ends_with('/');
    if (takes_more) listener.remove_suffix(1);
    Split asked(path, '/');
    auto next = asked.begin();
    for (const std::string_view piece : Split(listener, '/')) {
        if (next == asked.end() || percent_decode(*next) != percent_decode(piece)) return false;
        ++next;
    }
    return takes_more != (next == asked.end());
}

// The first bytes of the stream, which may travel in the request. Other uses of that header decode
// to nothing.
Buffer early_data(const http::Headers& headers) {
    std::string text(headers.find("Sec-WebSocket-Protocol").value_or(""));
    for (char& c : text)
        c = c == '+' ? '-' : c == '/' ? '_' : c;
    const auto data = from_base64(text, Base64::UrlSafe, Base64Form::Lenient);
    return data ? Buffer::copy_of(*data) : Buffer();
}

// Where a WebSocket is asked for without a key, what follows are plain bytes.
http::Reply accept_upgrade(const http::Headers& headers, ServeStream serve) {
    std::string key(headers.find("Sec-WebSocket-Key").value_or(""));
    const bool is_framed = !key.empty() || headers.find("Upgrade") != "websocket";
    key.resize(24);  // as long as every proper one
    http::Reply reply{.status = 101};
    reply.headers.add("Connection", "upgrade");
    reply.headers.add("Upgrade", "websocket");
    if (is_framed) reply.headers.add("Sec-Websocket-Accept", websocket::accept_key(key));
    reply.upgrade = [is_framed, early = early_data(headers),
                     serve = std::move(serve)](std::unique_ptr<Stream> stream) mutable {
        if (is_framed)
            stream = std::make_unique<websocket::WebSocketStream>(std::move(stream),
                                                                  websocket::Role::Server);
        return serve(with_prefix(std::move(early), std::move(stream)), nullptr);
    };
    return reply;
}

http::Reply answer(const http::RequestHead& request, const ListenerPaths& paths,
                   const ServeStream& serve) {
    if (paths.web_socket.empty() || !leads_to(paths.web_socket, path_of(request)))
        return web_answer(404, "404 page not found");
    return accept_upgrade(request.headers, serve);
}

Task<Result<bool>> speaks_http2(StreamReader* reader) {
    for (Bytes there = reader->buffered();; there = CO_TRY(co_await reader->more())) {
        const std::string_view text = as_text(there).substr(0, kHttp2Preface.size());
        if (!kHttp2Preface.starts_with(text)) co_return false;
        if (text == kHttp2Preface) co_return true;
    }
}

// Whoever says something else is waited for like a slow client.
Task<Result<>> hear_head(StreamReader* reader) {
    for (size_t searched = 0;;) {
        const std::string_view text = as_text(reader->buffered());
        if (text.size() >= http::kLongestRequestHead || http::find_head_end(text, searched))
            co_return Result<>{};
        searched = text.size() - std::min(text.size(), size_t{2});
        CO_TRY(co_await reader->more());
    }
}

// One request over HTTP/2.
Task<> answer(std::unique_ptr<http::Http2Exchange> exchange, const ServerTransports& transports,
              const TaskScope& scope, const ServeStream& serve) {
    const ListenerPaths& paths = transports.paths;
    const http::RequestHead& request = exchange->request();
    const std::string_view path = path_of(request);
    if (transports.xhttp && transports.xhttp->takes(path))
        return holding(transports.xhttp,
                       transports.xhttp->answer(std::move(exchange), scope, serve));
    if (!paths.grpc_service.empty() && request.method == "POST" &&
        percent_decode(path) == grpc_path(paths.grpc_service) &&
        request.headers.find("content-type").value_or("").starts_with("application/grpc")) {
        http::Headers headers;
        headers.add("content-type", "application/grpc");
        headers.add("te", "trailers");
        if (!exchange->answer(200, headers)) return std::monostate();
        auto proven = exchange->proof();
        return serve(std::make_unique<GrpcStream>(std::move(exchange)), std::move(proven));
    }
    if (!percent_decode_strict(path))
        return send_answer(std::move(exchange), web_answer(400, "bad request"));
    const bool wants_web_socket = !paths.web_socket.empty() && leads_to(paths.web_socket, path);
    return send_answer(std::move(exchange),
                       wants_web_socket ? web_answer(500, "invalid connection, maybe HTTP/2")
                                        : web_answer(404, "404 page not found"));
}

}  // namespace

std::vector<std::string> alpn_of(const ListenerPaths& paths) {
    std::vector<std::string> names;
    if (!paths.grpc_service.empty() || paths.xhttp) names.push_back("h2");
    if (!paths.web_socket.empty() || paths.xhttp) names.push_back("http/1.1");
    return names;
}

Result<ServerTransports> ServerTransports::make(const ListenerPaths& paths,
                                                const std::string& listener,
                                                XhttpSessionBook& sessions) {
    ServerTransports transports{paths, nullptr};
    if (paths.xhttp)
        transports.xhttp = TRY(XhttpServer::make(
            *paths.xhttp, sessions.of(listener, size_t(paths.xhttp->max_buffered_posts.high))));
    return transports;
}

Task<> serve_transports(std::unique_ptr<Stream> connection, ServerTransports transports,
                        TaskScope scope, ServeStream serve) {
    const ListenerPaths& paths = transports.paths;
    StreamReader reader(*connection);
    const auto deadline = Clock::now() + kHeadLimit;
    const auto is_http2 = co_await timeout(kHeadLimit, speaks_http2(&reader));
    if (!is_http2) co_return;
    const std::string& path = *is_http2 ? paths.grpc_service : paths.web_socket;
    if (path.empty() && !transports.xhttp) co_return;
    if (!*is_http2 && !co_await timeout(deadline - Clock::now(), hear_head(&reader))) co_return;
    connection = with_prefix(reader.take_rest(), std::move(connection));
    if (*is_http2) {
        co_await http::serve_http2(
            std::move(connection), [&](std::unique_ptr<http::Http2Exchange> exchange) {
                scope.spawn_until_cancelled(answer(std::move(exchange), transports, scope, serve));
            });
        co_return;
    }
    co_await http::serve_connection(
        std::move(connection),
        [&](http::Request* request) -> Task<http::Reply> {
            if (transports.xhttp && transports.xhttp->takes(path_of(request->head)))
                return transports.xhttp->answer(request, scope, serve);
            return answer(request->head, paths, serve);
        },
        {.head = http::kLongestRequestHead, .first_head_time = deadline - Clock::now()});
}

}  // namespace torvale
