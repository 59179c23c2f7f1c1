#include "camouflage/cover_visit.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "base/random.h"
#include "http/client.h"
#include "http/http2_connection.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 30s;  // with a site that says nothing

http::Headers headers_of(std::string_view browser) {
    http::Headers headers;
    headers.add("User-Agent", browser);
    headers.add("Cookie", "padding=" + std::string(30 + random_below(32), '0'));
    headers.add("Accept-Encoding", "gzip");
    return headers;
}

}  // namespace

Task<> visit_cover(std::unique_ptr<Stream> stream, std::string host, std::string alpn,
                   std::string browser, TaskScope scope) {
    const http::Url url{.tls = true, .host = std::move(host), .port = 443, .path = "/"};
    std::shared_ptr<http::Http2Connection> connection;
    std::unique_ptr<http::Http2Stream> request;
    std::unique_ptr<http::Client> client;
    if (alpn == "h2") {
        connection = http::Http2Connection::over(std::move(stream), scope, std::nullopt);
        auto sent = connection->ask({.method = "GET",
                                     .scheme = "https",
                                     .authority = url.host_header(),
                                     .path = url.path,
                                     .headers = headers_of(browser)});
        if (!sent) co_return;
        request = std::move(*sent);
        (void)co_await timeout(kPatience, request->head());  // a refusal is an answer too
    } else {
        client = http::Client::over(std::move(stream), url);
        (void)co_await timeout(kPatience, client->ask("GET", headers_of(browser)));
    }
    co_await sleep(5s + std::chrono::seconds(random_below(10)));
}

}  // namespace torvale
