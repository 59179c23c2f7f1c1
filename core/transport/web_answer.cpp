#include "transport/web_answer.h"

#include <string>
#include <utility>

#include "http/date.h"

namespace torvale {

http::Reply web_answer(uint16_t status, std::string_view text, http::Headers headers) {
    http::Reply reply{
        .status = status, .headers = std::move(headers), .body = std::string(text) + "\n"};
    reply.headers.add("Content-Type", "text/plain; charset=utf-8");
    reply.headers.add("X-Content-Type-Options", "nosniff");
    add_date(reply.headers);
    return reply;
}

void add_date(http::Headers& headers) {
    if (!headers.has("Date")) headers.add("Date", http::date_now());
}

Task<> send_answer(std::unique_ptr<http::Http2Exchange> exchange, http::Reply reply) {
    if (!reply.body.empty()) reply.headers.add("Content-Length", std::to_string(reply.body.size()));
    const bool has_body = exchange->request().method != "HEAD" && !reply.body.empty();
    if (!exchange->answer(reply.status, reply.headers, has_body) || !has_body) co_return;
    if (co_await exchange->write(as_bytes(reply.body))) (void)co_await exchange->shutdown();
}

}  // namespace torvale
