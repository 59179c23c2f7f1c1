#include "transport/web_answer.h"

#include <chrono>
#include <string>
#include <utility>

#include "async/race.h"
#include "http/date.h"

namespace torvale {
namespace {

constexpr auto kPatience = std::chrono::seconds(15);  // for a client to take a line of text

}  // namespace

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
    exchange->ignore();
    exchange->ends_after(reply.body.size());
    if (!exchange->answer(reply.status, reply.headers, has_body) || !has_body) co_return;
    const auto say = [](http::Http2Exchange* exchange, const std::string* text) -> Task<Result<>> {
        CO_TRY(co_await exchange->write(as_bytes(*text)));
        co_return co_await exchange->shutdown();
    };
    (void)co_await timeout(kPatience, say(exchange.get(), &reply.body));
}

}  // namespace torvale
