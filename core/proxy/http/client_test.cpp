#include "proxy/http/client.h"

#include <gmock/gmock.h>

#include "dial/refusal.h"
#include "net/testing.h"
#include "outbound/testing.h"
#include "proxy/http/node.h"

namespace torvale {
namespace {

using namespace testing;

struct Proxy {
    std::shared_ptr<ScriptedServers> sockets = std::make_shared<ScriptedServers>();
    std::shared_ptr<DialServices> services = std::make_shared<DialServices>();
    HttpOptions options;

    Proxy() {
        services->sockets = sockets;
        options.server = {"127.0.0.1", 8080};
    }

    Result<std::shared_ptr<Outbound>> build() const {
        return build_http(
            {.name = "node", .kind = {"Http"}, .options = std::make_shared<HttpOptions>(options)},
            plain_supplies());
    }

    // What the client reads first, or the error.
    Task<std::string> dial(std::string answer, Address to = DomainAddress{"a.test", 443}) {
        sockets->says = std::move(answer);
        const auto stream = co_await must(build())->dial_tcp({services}, std::move(to));
        if (!stream) co_return stream.error().text();
        co_return std::string(as_text(must(co_await (*stream)->read()).data()));
    }
};

TEST(HttpClient, AsksForATunnel) {
    Runtime().run([]() -> Task<> {
        Proxy proxy;
        const std::string granted = "HTTP/1.1 200 Connection established\r\nodd line\r\n\r\nhello";
        EXPECT_EQ(co_await proxy.dial(granted), "hello");
        EXPECT_EQ(co_await proxy.sockets->heard(),
                  "CONNECT a.test:443 HTTP/1.1\r\nHost: a.test:443\r\n"
                  "User-Agent: Go-http-client/1.1\r\nProxy-Connection: Keep-Alive\r\n\r\n");

        proxy.options.headers = {{"User-Agent", "x"}, {"user-agent", "y"}};
        proxy.options.username = "me";
        proxy.options.password = "secret";
        EXPECT_EQ(co_await proxy.dial("HTTP/1.0 200\n\nhello", Address::from_host_port("::1", 80)),
                  "hello");
        EXPECT_EQ(co_await proxy.sockets->heard(),
                  "CONNECT [::1]:80 HTTP/1.1\r\nHost: [::1]:80\r\nUser-Agent: x\r\n"
                  "Proxy-Connection: Keep-Alive\r\nuser-agent: y\r\n"
                  "Proxy-Authorization: Basic bWU6c2VjcmV0\r\n\r\n");
    }());
}

TEST(HttpClient, SaysWhyThereIsNoTunnel) {
    Runtime().run([]() -> Task<> {
        Proxy proxy;
        const std::pair<const char*, const char*> cases[] = {
            {"HTTP/1.0 407 Proxy Authentication Required\r\n\r\n", "HTTP need auth"},
            {"HTTP/1.1 405 No\r\n\r\n", "CONNECT method not allowed by proxy"},
            {"HTTP/1.1 403 Forbidden\r\n\r\n", "can not connect remote err code: 403"},
            {"HTTP/1.1 502 Bad Gateway\r\n\r\n", "HTTP/1.1 502 Bad Gateway"},
            {"HTTP/1.1  200 OK\r\n\r\n", "malformed HTTP response"},
        };
        for (const auto& [answer, error] : cases)
            EXPECT_EQ(co_await proxy.dial(answer), error);

        proxy.sockets->says = "HTTP/1.1 502 Bad Gateway\r\n\r\n";
        const auto outbound = must(proxy.build());
        const Address to = DomainAddress{"a.test", 443};
        const auto refused = co_await outbound->dial_tcp({proxy.services}, to);
        EXPECT_TRUE(refused.error().find<DialRefusal>());
        EXPECT_EQ((co_await outbound->open_udp({proxy.services}, to)).error().text(),
                  "node does not support UDP");
    }());
}

TEST(HttpClient, LetsNobodyWriteLinesOfTheRequest) {
    Runtime().run([]() -> Task<> {
        Proxy proxy;
        EXPECT_THAT(co_await proxy.dial("", DomainAddress{"a.test\r\nX: y", 80}),
                    ::testing::StartsWith("no HTTP request can say"));
        EXPECT_TRUE(proxy.sockets->ends.empty());
        proxy.options.headers = {{"X", "y\r\nZ: z"}};
        EXPECT_EQ(proxy.build().error().text(), "invalid header X");
    }());
}

}  // namespace
}  // namespace torvale
