#include "providers/tunnel_fetcher.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "async/runtime.h"
#include "async/task_scope.h"
#include "http/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// Answers by the path.
Task<http::Reply> answer(std::vector<std::string>* requests, const http::RequestHead* head) {
    std::string seen = head->target;
    for (const auto [name, value] : head->headers)
        seen += fmt::format("|{}={}", name, value);
    requests->push_back(seen);

    http::Reply reply;
    const std::string_view path = head->target;
    if (path == "/silence") co_await sleep(1h);
    if (path.starts_with("/hop/")) {
        const int left = std::stoi(head->target.substr(5));
        reply.status = 302;
        reply.headers.add("Location", left > 1 ? std::to_string(left - 1) : "/end");
    } else if (path == "/elsewhere") {
        reply.status = 307;
        reply.headers.add("Location", "//b:81/end?x");
    } else if (path == "/ftp") {
        reply.status = 301;
        reply.headers.add("Location", "ftp://a/");
    } else if (path == "/lost") {
        reply.status = 302;
        reply.body = "where?";
    } else if (path.starts_with("/packed")) {
        reply.headers.add("Content-Encoding", "GZIP");
        reply.headers.add("X-Kept", "1");
        reply.body = http::testing::pack(std::string(100'000, 'x'));
        if (path == "/packed/cut") reply.body.resize(reply.body.size() - 9);
    } else {
        reply.body = "0123456789";
    }
    co_return reply;
}

// What a download gives: its status and content, or its error.
std::string fetch(FetchRequest request, std::vector<std::string>* requests = nullptr) {
    return Runtime(0, Loop::Time::Virtual)
        .run([](FetchRequest request, std::vector<std::string>* requests) -> Task<std::string> {
            std::vector<std::string> seen;
            const auto web = std::make_shared<http::testing::Web>(
                TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token()),
                [&seen](http::Request* request) { return answer(&seen, &request->head); });
            TunnelFetcher fetcher(web, [] { return TunnelFetcher::Settings{"me"}; });
            std::string body;
            const auto response =
                co_await fetcher.fetch(std::move(request), [&body](Buffer piece) -> Task<Result<>> {
                    body += as_text(piece.data());
                    return Result<>{};
                });
            if (requests) *requests = seen;
            if (!response) co_return response.error().text();
            for (const auto& [name, value] : response->headers)
                if (name != "content-length") body += "|" + name + "=" + value;
            if (body.size() > 1000) body = std::to_string(body.size()) + " bytes";
            co_return std::to_string(response->status) + " " + body;
        }(std::move(request), requests));
}

TEST(TunnelFetcher, FollowsRedirectsAndKeepsToItsLimits) {
    const std::pair<FetchRequest, std::string> cases[] = {
        {{.url = "http://a/hop/9"}, "200 0123456789"},
        {{.url = "http://a/hop/10"}, "stopped after 10 redirects"},
        {{.url = "http://a/lost"}, "302 where?"},
        {{.url = "http://a/ftp"}, "ftp scheme not Support"},
        {{.url = "http://a/", .size_limit = 10}, "200 0123456789"},
        {{.url = "http://a/", .size_limit = 9}, "length limit exceeded (limit 9 bytes)"},
        {{.url = "http://a/packed"}, "200 100009 bytes"},
        {{.url = "http://a/packed", .size_limit = 99'999},
         "length limit exceeded (limit 99999 bytes)"},
        {{.url = "http://a/packed/cut"}, Error(ErrorKind::UnexpectedEof).text()},
        {{.url = "http://a/silence"}, "context deadline exceeded"},
        {{.url = "http://a/", .proxy = "broken"}, Error(ErrorKind::ConnectionRefused).text()},
        {{.url = "http://a/", .headers = {{"A", "b\nC: d"}}}, "invalid HTTP header \"A\""},
    };
    for (const auto& [request, expected] : cases)
        EXPECT_EQ(fetch(request), expected) << request.url;
}

TEST(TunnelFetcher, TellsOtherServersNoSecrets) {
    std::vector<std::string> requests;
    fetch({.url = "http://a/elsewhere",
           .headers = {{"authorization", "secret"}, {"host", "x"}, {"Range", "bytes=1-"}}},
          &requests);
    EXPECT_EQ(requests,
              (std::vector<std::string>{"/elsewhere|Host=a|Authorization=secret|Range=bytes=1-"
                                        "|User-Agent=me|Accept=*/*",
                                        "/end?x|Host=b:81|User-Agent=me|Accept=*/*"}));
}

}  // namespace
}  // namespace torvale
