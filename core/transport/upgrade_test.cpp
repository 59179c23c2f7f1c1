#include "transport/upgrade.h"

#include <gtest/gtest.h>

#include <regex>

#include "async/race.h"
#include "net/pipe.h"
#include "net/testing.h"
#include "transport/server_transport.h"

namespace torvale {
namespace {

using testing::must;

std::string request_for(const WebSocketSettings& settings, std::optional<Bytes> early = {}) {
    auto request = UpgradeRequest::make(settings, "node.test");
    if (!request) return request.error().text();
    const std::string head = must(request->write(early));
    return std::regex_replace(head, std::regex("-Key: [A-Za-z0-9+/]{22}==\r"), "-Key: K\r");
}

TEST(Upgrade, AsksInAFixedForm) {
    const std::string_view early = "\xff\xfe!";
    const std::string start = " HTTP/1.1\r\nHost: node.test\r\nUser-Agent: Go-http-client/1.1\r\n";
    const std::string upgrade = "Connection: Upgrade\r\n";
    const std::string key = "Sec-Websocket-Key: K\r\n", version = "Sec-Websocket-Version: 13\r\n";
    const std::string end = "Upgrade: websocket\r\n\r\n";
    struct Case {
        WebSocketSettings settings;
        std::string head;
        size_t early_limit = 0;
    };
    const Case cases[] = {
        {{.path = "ws"}, "GET /ws" + start + upgrade + key + version + end},
        {{.path = "/a%2Fb c?x=1#y"}, "GET /a/b%20c?x=1" + start + upgrade + key + version + end},
        {{.path = "/a%2"}, "ws-opts.path: invalid URL escape"},
        {{.path = "/?a b\r\n%c"}, "GET /?a%20b%0D%0A%c" + start + upgrade + key + version + end},
        {{.path = "/p?b=2&ed=1024&a=1"},
         "GET /p?a=1&b=2" + start + upgrade + key + "Sec-Websocket-Protocol: __4h\r\n" + version +
             end,
         1024},
        {{.path = "/p?ed=abc", .max_early_data = 9},
         "GET /p__4h?ed=abc" + start + upgrade + key + version + end,
         9},
        {{.path = "/", .max_early_data = 9, .raw_upgrade = true},
         "GET /__4h" + start + upgrade + end,
         9},
        {{.headers = {{"host", "a\r\nEvil: b"}, {"User-Agent", ""}, {"X: y\r\nZ", "?"}},
          .raw_upgrade = true},
         "GET / HTTP/1.1\r\nHost: a  Evil: b\r\n" + upgrade + end},
        {{.headers = {{"Host", "bücher.test"}, {"User-Agent", ""}}, .raw_upgrade = true},
         "GET / HTTP/1.1\r\nHost: xn--bcher-kva.test\r\n" + upgrade + end},
    };
    for (const Case& c : cases) {
        const bool has_early = c.early_limit > 0;
        EXPECT_EQ(
            request_for(c.settings, has_early ? std::optional(as_bytes(early)) : std::nullopt),
            c.head);
        if (const auto request = UpgradeRequest::make(c.settings, ""))
            EXPECT_EQ(request->early_limit(), c.early_limit);
    }
}

TEST(Upgrade, BorrowsLooksWhereItHasNone) {
    const std::string named =
        request_for({.headers = {{"Host", "h.test"}}, .raw_upgrade = true, .borrows_looks = true});
    EXPECT_TRUE(named.contains("Host: h.test\r\nUser-Agent: Go")) << named;
    const std::string other = request_for({.raw_upgrade = true, .borrows_looks = true});
    EXPECT_TRUE(std::regex_search(
        other, std::regex("Host: [a-z0-9]{3}---[a-z0-9]{2}-[a-z0-9]{8}[.-][a-z0-9.-]+\r\n"
                          "User-Agent: Mozilla/5.0 \\([^)]+\\) .*Chrome/[0-9]+")))
        << other;
}

// What a server with this path answers, up to the end of the head.
Task<std::string> ask(std::string path, std::string request) {
    auto [client, server] = make_pipe();
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    scope.spawn_until_cancelled(
        serve_transports(std::move(server), {{.web_socket = path}}, scope,
                         [](std::unique_ptr<Stream> stream, auto) -> Task<> {
                             (void)co_await stream->write(must(co_await stream->read()).data());
                         }));
    must(co_await client->write(as_bytes(request)));
    must(co_await client->shutdown());
    co_return co_await testing::read_all(client.get());
}

TEST(Upgrade, IsForThoseWhoAskForIt) {
    const std::string host = " HTTP/1.1\r\nHost: a\r\n";
    const std::string usual = "Connection: keep-alive, Upgrade\r\nUpgrade: websocket\r\n";
    const std::string key = "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n";
    struct Case {
        std::string path, request;
        std::string first_line, last_bytes;
    };
    const Case cases[] = {
        {"/ws", "GET /ws?x" + host + usual + key + "\r\n" + std::string("\x82\x81\0\0\0\0!", 7),
         "HTTP/1.1 101 Switching Protocols",
         "Sec-Websocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n\x82\x01!"},
        {"/ws", "GET /w%73" + host + usual + "\r\n!", "HTTP/1.1 101 Switching Protocols",
         "\r\n\r\n!"},
        {"/ws", "GET /ws" + host + usual + "Sec-WebSocket-Protocol: YWJj\r\n\r\n!",
         "HTTP/1.1 101 Switching Protocols", "\r\n\r\nabc"},
        {"/ws/", "GET /ws/more" + host + usual + "\r\n!", "HTTP/1.1 101 Switching Protocols", "!"},
        {"/ws", "GET /ws/more" + host + usual + "\r\n!", "HTTP/1.1 404 Not Found", "not found\n"},
        {"/ws/", "GET /ws" + host + usual + "\r\n!", "HTTP/1.1 404 Not Found", "not found\n"},
        {"/ws", "GET /ws" + host + "\r\n" + std::string("\x82\x81\0\0\0\0!", 7),
         "HTTP/1.1 101 Switching Protocols", "\r\n\r\n\x82\x01!"},
        {"/ws", "GET /ws HTTP/1.1\r\n\r\n",
         "HTTP/1.1 400 Bad Request: missing required Host header", "Host header"},
        {"/ws", "GET /?%2 HTTP/1.0\r\nTransfer-Encoding: gzip\r\n\r\n", "HTTP/1.1 404 Not Found",
         "not found\n"},
        {"/ws", std::string("\x16\x03\x01\x02\0", 5), "", ""},
        {"/ws", "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n", "", ""},
    };
    for (const Case& c : cases)
        Runtime(0, Loop::Time::Virtual).run([](const Case* c) -> Task<> {
            const std::string answer = co_await ask(c->path, c->request);
            EXPECT_EQ(answer.substr(0, answer.find('\r')), c->first_line) << c->request;
            EXPECT_TRUE(answer.ends_with(c->last_bytes)) << answer;
        }(&c));
}

// Whoever waits for the server's answer may give up, and the other goes on with it.
TEST(Upgrade, SurvivesAReaderThatGivesUp) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        using namespace std::chrono_literals;
        auto [near, far] = make_pipe();
        const auto request = std::make_shared<UpgradeRequest>(
            must(UpgradeRequest::make({.path = "/?ed=4"}, "node.test")));
        const auto stream = must(co_await upgrade(std::move(near), request));
        EXPECT_TRUE(stream->holds_back());
        EXPECT_FALSE(co_await timeout(1s, stream->read()));  // nothing has been asked yet
        must(co_await stream->write(as_bytes("1234")));
        const std::string asked(as_text(must(co_await far->read()).data()));
        EXPECT_TRUE(asked.contains("Sec-Websocket-Protocol: MTIzNA\r\n")) << asked;

        must(co_await far->write(as_bytes("HTTP/1.1 101 Switching Proto")));
        EXPECT_FALSE(co_await timeout(1s, stream->read()));
        must(co_await far->write(
            as_bytes("cols\r\nConnection: upgrade\r\nUpgrade: websocket\r\n\r\n\x82\x01!")));
        must(co_await stream->write(as_bytes("5")));
        EXPECT_EQ(as_text(must(co_await stream->read()).data()), "!");
        EXPECT_EQ(must(co_await far->read()).size(), 2u + 4u + 1u);
    }());
}

TEST(Upgrade, SaysMoreOnlyToAServerThatAnswers) {
    using namespace std::chrono_literals;
    const struct {
        WebSocketSettings settings;
        bool waits;
    } cases[] = {
        {{.max_early_data = 4}, true},
        {{.max_early_data = 4, .raw_upgrade = true}, true},
        {{.max_early_data = 4, .raw_upgrade = true, .raw_upgrade_fast_open = true}, false}};
    for (const auto& [settings, waits] : cases)
        Runtime(0, Loop::Time::Virtual).run([](const auto* settings, bool waits) -> Task<> {
            auto [near, far] = make_pipe();
            const auto request = std::make_shared<UpgradeRequest>(
                must(UpgradeRequest::make(*settings, "node.test")));
            const auto stream = must(co_await upgrade(std::move(near), request));
            must(co_await stream->write(as_bytes("1234")));
            EXPECT_EQ(bool(co_await timeout(1s, stream->write(as_bytes("5")))), !waits);
            EXPECT_EQ((co_await race(stream->shutdown(), sleep(2min))).index(), 0u);
        }(&settings, waits));
}

}  // namespace
}  // namespace torvale
