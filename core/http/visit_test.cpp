#include "http/visit.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "async/runtime.h"
#include "base/number.h"
#include "http/testing.h"

namespace torvale::http {
namespace {

// Sends whoever asks for "/303/there" on to "there" with that status, and gives the last one back
// what it has asked.
Task<Reply> answer(Request* request) {
    const std::string_view path = request->head.target;
    Reply reply;
    if (const auto status = parse_number<uint16_t>(path.substr(1, 3))) {
        reply.status = *status;
        reply.headers.add("Location", path.substr(4));
        co_return reply;
    }
    reply.body = request->head.method;
    for (const auto [name, value] : request->head.headers)
        if (name != "Host") reply.body += fmt::format("|{}={}", name, value);
    const auto body = co_await request->body.read();
    reply.body += fmt::format("|{}", as_text(body->data()));
    co_return reply;
}

TEST(Visit, AsksAgainAsRedirectsWant) {
    const struct {
        std::string_view method, path, seen;
    } kCases[] = {
        {"POST", "/there", "POST|A=1|Content-Type=t|User-Agent=u|Content-Length=4|text"},
        {"POST", "/303/there", "GET|A=1|User-Agent=u|"},
        {"POST", "/307/there", "POST|A=1|Content-Type=t|User-Agent=u|Content-Length=4|text"},
        {"POST", "/308//other/there", "POST|User-Agent=u|Content-Length=4|text"},
        {"PUT", "/302/303/there", "GET|A=1|User-Agent=u|"},
    };
    for (const auto& test : kCases)
        Runtime().run([](const auto* test) -> Task<> {
            const auto web = std::make_shared<testing::Web>(
                TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token()), answer);
            const auto visited =
                co_await visit(web, {},
                               {.url = "http://host" + std::string(test->path),
                                .method = std::string(test->method),
                                .headers = {{"A", "1"}, {"Content-Type", "t"}, {"User-Agent", "u"}},
                                .body = "text"});
            const auto body = co_await visited->client->read_body();
            EXPECT_EQ(as_text(body->data()), test->seen) << test->path;
        }(&test));
}

}  // namespace
}  // namespace torvale::http
