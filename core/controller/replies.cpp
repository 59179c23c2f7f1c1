#include "controller/replies.h"

#include <fmt/format.h>

#include <ctime>
#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "json/read_aside.h"

namespace torvale::controller {
namespace {

struct Message {
    std::string message;

    void describe(json::Record& record) { record("message", message); }
};

http::Reply typed_reply(uint16_t status, std::string_view type, std::string body) {
    http::Reply reply{.status = status, .body = std::move(body)};
    reply.headers.add("content-type", type);
    return reply;
}

Task<Result<std::string>> read_all(http::Request* request) {
    constexpr size_t kLongest = 64 << 20;
    const auto announced =
        parse_number<uint64_t>(request->head.headers.find("content-length").value_or("0"));
    if (!announced || *announced > kLongest) co_return fail(ErrorKind::InvalidData);
    std::string body;
    body.reserve(*announced);  // copying what is there already, as it grows, takes too long
    for (;;) {
        const Buffer piece = CO_TRY(co_await request->body.read());
        if (piece.empty()) co_return body;
        body += as_text(piece.data());
        if (body.size() > kLongest) co_return fail(ErrorKind::InvalidData);
    }
}

}  // namespace

http::Reply json_reply(std::string json, uint16_t status) {
    return typed_reply(status, "application/json; charset=utf-8", std::move(json) + "\n");
}

Task<http::Reply> long_json_reply(std::move_only_function<void(json::Writer&)> write) {
    co_return json_reply(co_await run_blocking([write = std::move(write)]() mutable {
        std::string json;
        json::Writer out(json);
        write(out);
        return json;
    }));
}

http::Reply error_reply(uint16_t status, std::string_view message) {
    return json_reply(json::write(Message{std::string(message)}), status);
}

http::Reply empty_reply(uint16_t status) {
    return {.status = status};
}

http::Reply method_not_allowed() {
    return empty_reply(405);
}

http::Reply not_found() {
    return error_reply(404, "Resource not found");
}

http::Reply no_such_page() {
    return typed_reply(404, "text/plain; charset=utf-8", "404 page not found\n");
}

http::Reply invalid_body() {
    return error_reply(400, "Body invalid");
}

Task<std::optional<json::Value>> read_json(http::Request* request) {
    auto body = co_await timeout(std::chrono::seconds(30), read_all(request));
    if (!body) co_return std::nullopt;
    auto value = co_await json::read_aside<json::Value>(*std::move(body));
    if (!value) co_return std::nullopt;
    co_return *std::move(value);
}

std::string time_text(int64_t millis) {
    const int64_t fraction = ((millis % 1000) + 1000) % 1000;
    const time_t seconds = (millis - fraction) / 1000;
    tm utc{};
    if (!gmtime_r(&seconds, &utc) || utc.tm_year + 1900 < 0 || utc.tm_year + 1900 > 9999)
        return std::string(kNoTime);
    std::string text =
        fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", utc.tm_year + 1900, utc.tm_mon + 1,
                    utc.tm_mday, utc.tm_hour, utc.tm_min, utc.tm_sec);
    if (fraction) {
        text += fmt::format(".{:03}", fraction);
        while (text.ends_with('0'))
            text.pop_back();
    }
    return text + "Z";
}

}  // namespace torvale::controller
