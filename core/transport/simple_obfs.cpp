#include "transport/simple_obfs.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "base/ascii_domain.h"
#include "base/base64.h"
#include "base/percent.h"
#include "base/random.h"
#include "http/date.h"
#include "http/head.h"
#include "http/http2_server.h"
#include "transport/http_disguise.h"
#include "transport/request_headers.h"
#include "transport/tls_disguise.h"

namespace torvale {
namespace {

constexpr size_t kLongestAnswerHead = 1024 * 1024;

const std::string& any_of(const std::vector<std::string>& texts) {
    return texts[random_below(texts.size())];
}

// Looks like a key, or like the answer to one.
std::string random_key() {
    std::array<uint8_t, 16> bytes;
    fill_random(bytes);
    return to_base64(bytes, Base64::UrlSafe) + "==";
}

http::BodyFraming sized(Bytes body) {
    return {.form = http::BodyFraming::Form::Sized, .length = body.size()};
}

Result<std::string> any_request(const HttpHeadSettings& settings, std::string_view host,
                                const http::BodyFraming& body) {
    RequestHeaders headers;
    for (const auto& [name, values] : settings.headers)
        if (!values.empty()) headers.set(name, any_of(values));
    std::string path;
    if (!settings.paths.empty()) path = percent_encode(any_of(settings.paths), "$&+,/:;=@");
    return headers.write_head(settings.method.empty() ? "GET" : settings.method,
                              path.empty() ? "/" : path, host, body);
}

Result<std::string> web_socket_request(std::string_view host, const http::BodyFraming& body) {
    RequestHeaders headers;
    headers.set("User-Agent", fmt::format("curl/7.{}.{}", random_below(54), random_below(2)));
    headers.set("Upgrade", "websocket");
    headers.set("Connection", "Upgrade");
    headers.set("Sec-WebSocket-Key", random_key());
    return headers.write_head("GET", "/", host, body);
}

std::string web_socket_answer(Bytes) {
    static const std::string server =  // which stays the same
        fmt::format("nginx/1.{}.{}", random_below(11), random_below(12));
    return fmt::format(
        "HTTP/1.1 101 Switching Protocols\r\nServer: {}\r\n"
        "Date: {}\r\nUpgrade: websocket\r\n"
        "Connection: Upgrade\r\nSec-WebSocket-Accept: {}\r\n\r\n",
        server, http::date_now(), random_key());
}

Task<Result<>> read_answer(StreamReader* reader) {
    CO_TRY(co_await http::read_response_head(reader, kLongestAnswerHead));
    co_return Result<>{};
}

Task<Result<>> read_web_socket_request(StreamReader* reader) {
    http::RequestHead head =
        CO_TRY(co_await http::read_request_head(reader, http::kLongestRequestHead));
    if (!percent_decode_strict(http::path_of(head)))
        co_return fail(ErrorKind::InvalidData, "malformed HTTP request line");
    if (head.minor_version == 0) head.headers.remove("Transfer-Encoding");
    if (head.headers.has("Transfer-Encoding"))
        co_return fail(ErrorKind::InvalidData, "unsupported transfer encoding");
    if (!http::request_framing(head)) co_return fail(ErrorKind::InvalidData, "bad Content-Length");
    if (head.method != "GET" || head.headers.find("Connection") != "Upgrade" ||
        head.headers.count("Host") > 1)
        co_return fail(ErrorKind::InvalidData,
                       "simple-obfs HTTP request must be GET with Connection: Upgrade");
    co_return Result<>{};
}

}  // namespace

std::unique_ptr<Stream> disguise_as_request(std::unique_ptr<Stream> stream,
                                            const HttpHeadSettings& settings, std::string host) {
    return std::make_unique<HttpDisguise>(
        std::move(stream),
        [settings, host](Bytes first) { return any_request(settings, host, sized(first)); },
        read_answer);
}

std::unique_ptr<Stream> disguise_client(std::unique_ptr<Stream> stream, ObfsDisguise disguise,
                                        std::string host, uint16_t port) {
    if (disguise == ObfsDisguise::None) return stream;
    host = to_ascii_labels(clean_field_value(host));
    if (disguise == ObfsDisguise::Tls)
        return TlsDisguise::client(std::move(stream), std::move(host));
    if (port != 80) host += ":" + std::to_string(port);
    return std::make_unique<HttpDisguise>(
        std::move(stream), [host](Bytes first) { return web_socket_request(host, sized(first)); },
        read_answer);
}

std::unique_ptr<Stream> disguise_server(std::unique_ptr<Stream> stream, ObfsDisguise disguise) {
    if (disguise == ObfsDisguise::None) return stream;
    if (disguise == ObfsDisguise::Tls) return TlsDisguise::server(std::move(stream));
    return std::make_unique<HttpDisguise>(std::move(stream), web_socket_answer,
                                          read_web_socket_request);
}

}  // namespace torvale
