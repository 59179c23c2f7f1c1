#include "http/client.h"

#include <string>
#include <utility>

#include "base/byte_budget.h"
#include "base/text.h"
#include "http/gzip.h"
#include "tls/client_options.h"
#include "tls/connector.h"

namespace torvale::http {

Task<Result<std::unique_ptr<Client>>> Client::connect(std::unique_ptr<Stream> stream, Url url,
                                                      Security security, DialContext context) {
    if (url.tls) {
        if (!security.tls) co_return fail(ErrorKind::Unsupported, "https is not supported yet");
        const auto connector = CO_TRY(security.tls->get(
            TlsClientOptions{.skip_cert_verify = security.skip_cert_verify, .alpn = {"http/1.1"}}));
        stream = CO_TRY(co_await connector->connect(std::move(stream), url.host, context)).stream;
    }
    co_return over(std::move(stream), std::move(url));
}

std::unique_ptr<Client> Client::over(std::unique_ptr<Stream> stream, Url url) {
    return std::unique_ptr<Client>(new Client(std::move(stream), std::move(url)));
}

Task<Result<ResponseHead>> Client::ask(std::string_view method, Headers headers, std::string body) {
    return ask(method, url_.path, std::move(headers), std::move(body));
}

Task<Result<ResponseHead>> Client::ask(std::string_view method, std::string path, Headers headers,
                                       std::string body) {
    Headers named;
    for (const auto [name, value] : headers)
        if (!equal_ignoring_case(name, "host")) named.add(canonical_name(name), value);
    std::string request = CO_TRY(write_request(method, path, host_, named));
    if (!body.empty() || is_one_of(method, {"POST", "PUT", "PATCH"}))
        write_framing({.form = BodyFraming::Form::Sized, .length = body.size()}, request);
    request.append("\r\n").append(body);
    body_.reset();
    CO_TRY(co_await stream_->write(as_bytes(request)));
    ResponseHead head = CO_TRY(co_await read_answer_head(&reader_));
    body_.emplace(reader_, CO_TRY(response_framing(head, method)));
    co_return head;
}

Task<Result<Buffer>> Client::read_body() {
    if (!body_) return fail(ErrorKind::NotConnected);
    return body_->read();
}

Task<Result<>> take_body(Client* client, bool is_packed, uint64_t limit, BodySink* sink) {
    std::optional<GzipReader> unpack;
    if (is_packed) unpack.emplace();
    ByteBudget packed(limit), plain(limit);
    for (;;) {
        Buffer piece = CO_TRY(co_await client->read_body());
        if (piece.empty()) break;
        CO_TRY(packed.spend(piece.size()));
        while (unpack) {
            Buffer content = CO_TRY(unpack->read(piece));
            if (content.empty()) break;
            CO_TRY(plain.spend(content.size()));
            CO_TRY(co_await (*sink)(std::move(content)));
        }
        if (!unpack) CO_TRY(co_await (*sink)(std::move(piece)));
    }
    if (unpack) CO_TRY(unpack->finish());
    co_return Result<>{};
}

}  // namespace torvale::http
