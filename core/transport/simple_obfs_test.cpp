#include "transport/simple_obfs.h"

#include <gtest/gtest.h>

#include "async/race.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale {
namespace {

using testing::must;

// What a client or server writes first, and then.
Task<std::string> written(std::unique_ptr<Stream> (*make)(std::unique_ptr<Stream>),
                          std::vector<std::string> texts) {
    auto below = std::make_unique<testing::ScriptedStream>("");
    const std::string& all = below->written;
    const auto stream = make(std::move(below));
    EXPECT_TRUE(stream->holds_back());
    for (const std::string& text : texts)
        must(co_await stream->write(as_bytes(text)));
    EXPECT_FALSE(stream->holds_back());
    co_return all;
}

TEST(SimpleObfs, LooksAsItShould) {
    Runtime().run([]() -> Task<> {
        const std::string request = co_await written(
            [](std::unique_ptr<Stream> below) {
                return disguise_as_request(std::move(below),
                                           {.method = "",
                                            .paths = {"/a b"},
                                            .headers = {{"Host", {"h.test"}}, {"X-A", {"1\n2"}}}},
                                           "node.test");
            },
            {"12345", "67"});
        EXPECT_EQ(request,
                  "GET /a%20b HTTP/1.1\r\nHost: h.test\r\nUser-Agent: Go-http-client/1.1\r\n"
                  "Content-Length: 5\r\nX-A: 1 2\r\n\r\n1234567");

        const std::string web_socket = co_await written(
            [](std::unique_ptr<Stream> below) {
                return disguise_client(std::move(below), ObfsDisguise::Http, "h.test", 8080);
            },
            {"12345"});
        EXPECT_TRUE(
            web_socket.starts_with("GET / HTTP/1.1\r\nHost: h.test:8080\r\nUser-Agent: curl/7"));
        EXPECT_TRUE(web_socket.ends_with("==\r\nUpgrade: websocket\r\n\r\n12345"));

        const std::string tls = co_await written(
            [](std::unique_ptr<Stream> below) {
                return disguise_client(std::move(below), ObfsDisguise::Tls, "ü.t", 443);
            },
            {"12345", "678"});
        EXPECT_EQ(tls.size(), 231u + 8u);
        EXPECT_EQ(uint8_t(tls[4]), 226);
        EXPECT_EQ(tls.substr(138, 9), std::string("\0\x23\0\5", 4) + "12345");
        EXPECT_EQ(tls.substr(231), std::string("\x17\3\3\0\3", 5) + "678");
        EXPECT_TRUE(tls.contains(std::string("\0\x0b\0\4\3\1\0\2", 8)));
        const std::string flight = co_await written(
            [](std::unique_ptr<Stream> below) {
                return disguise_server(std::move(below), ObfsDisguise::Tls);
            },
            {"12345"});
        EXPECT_EQ(flight.size(), 107u + 5u);
    }());
}

TEST(SimpleObfs, TakesTheRequestsThatAWebServerTakes) {
    const std::string line = "GET / HTTP/1.1\r\n", host = "Host: a\r\n";
    const std::string upgrade = "Connection: Upgrade\r\n";
    const std::string not_ours = "simple-obfs HTTP request must be GET with Connection: Upgrade";
    const std::pair<std::string, std::string> cases[] = {
        {line + host + upgrade + "Content-Length: 2\r\ncontent-length: 2\r\n", ""},
        {"GET /?%2 HTTP/1.0\r\nTransfer-Encoding: x\r\n" + upgrade, ""},
        {line + host + host + upgrade, not_ours},
        {line + host + "Connection: upgrade\r\n", not_ours},
        {"POST / HTTP/1.1\r\n" + host + upgrade, not_ours},
        {"GET /%2 HTTP/1.1\r\n" + host + upgrade, "malformed HTTP request line"},
        {line + upgrade + "Transfer-Encoding: chunked\r\n", "unsupported transfer encoding"},
        {line + upgrade + "Content-Length: +5\r\n", "bad Content-Length"},
    };
    for (const auto& [head, error] : cases)
        Runtime().run([](std::string request, std::string error) -> Task<> {
            const auto server = disguise_server(std::make_unique<testing::ScriptedStream>(request),
                                                ObfsDisguise::Http);
            const auto read = co_await server->read();
            EXPECT_EQ(read ? "" : read.error().text(), error) << request;
        }(head + "\r\nhi", error));
}

// Both ends in each disguise: more than one record, a server that speaks first, and the ends.
TEST(SimpleObfs, CarriesBytesBothWays) {
    for (const ObfsDisguise disguise : {ObfsDisguise::Http, ObfsDisguise::Tls})
        Runtime().run([](ObfsDisguise disguise) -> Task<> {
            auto [near, far] = make_pipe();
            const auto client = disguise_client(std::move(near), disguise, "h.test", 80);
            const auto server = disguise_server(std::move(far), disguise);
            must(co_await client->write(Bytes()));  // the head alone
            must(co_await server->write(as_bytes("welcome")));
            EXPECT_EQ(co_await testing::read_all(client.get(), 7), "welcome");

            const std::string text(100'000, 'x');
            const auto say = [](Stream* to, std::string text) -> Task<Result<>> {
                co_await testing::say_and_shut(to, std::move(text));
                co_return Result<>{};
            };
            const auto hear = [](Stream* from, const std::string* text) -> Task<Result<>> {
                EXPECT_TRUE(co_await testing::read_all(from) == *text);
                co_return Result<>{};
            };
            must(co_await try_both(say(client.get(), text), hear(server.get(), &text)));
            must(co_await try_both(say(server.get(), text), hear(client.get(), &text)));
        }(disguise));
}

}  // namespace
}  // namespace torvale
