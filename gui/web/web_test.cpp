#include <gtest/gtest.h>

#include <array>
#include <chrono>

#include "async/fd_io.h"
#include "async/race.h"
#include "async/runtime.h"
#include "async/task_slot.h"
#include "platform/local_socket.h"
#include "web/fetch.h"
#include "web/url.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// Reads a request, says the same to everybody and hangs up.
Task<> serve(Fd* listener, std::string answer) {
    for (;;) {
        const auto client = co_await accept_client(listener);
        if (!client) co_return;
        std::array<uint8_t, 4096> room;
        (void)co_await read_some(client->get(), room);
        if (answer == "silence") co_await sleep(1h);
        (void)co_await send_all(client->get(), as_bytes(answer));
    }
}

TEST(Fetch, TellsWhatBecameOfARequest) {
    struct Case {
        std::string answer;
        std::string outcome;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"HTTP/1.1 200 OK\r\nX-Name:  value\r\nContent-Length: 2\r\n\r\nhi", "200 value hi"},
             {"HTTP/1.1 302 Found\r\nLocation: /x\r\nContent-Length: 0\r\n\r\n", "302  "},
             {"HTTP/1.1 103 Early\r\nX-Name: no\r\n\r\nHTTP/1.1 204 OK\r\n\r\n", "204  "},
             {"HTTP/1.1 200 OK\r\nContent-Length: 11\r\n\r\n", "too long"},
             {"HTTP/1.1 200 OK\r\n\r\n01234567890", "too long"},
             {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\ncut", "may have arrived"},
             {"", "may have arrived"},
             {"silence", "may have arrived"},
             {"nobody listens", "not sent"}}) {
        Runtime().run([](const Case* c) -> Task<> {
            auto [socket, port] = LoopbackListener::open().value();
            std::optional<Fd> listener(std::in_place, socket.release());
            TaskSlot server;
            if (c->outcome == "not sent")
                listener.reset();
            else
                server.start(serve(&*listener, c->answer));
            const auto reply =
                co_await fetch({.method = "POST",
                                .url = "http://service.example:" + std::to_string(port) + "/",
                                .address = IpAddress::parse("127.0.0.1"),
                                .limit = 300ms,
                                .most_bytes = 10});
            std::string outcome = "may have arrived";
            if (reply)
                outcome = std::to_string(reply->status) + " " +
                          std::string(reply->headers.find("x-name").value_or("")) + " " +
                          reply->body;
            else if (reply.error().find<NotSent>())
                outcome = "not sent";
            else if (reply.error().find<AnswerTooLong>())
                outcome = "too long";
            EXPECT_EQ(outcome, c->outcome) << c->answer;
        }(&c));
    }
}

TEST(Fetch, EndsAtOnceWhenNobodyWantsItAnyMore) {
    const auto begin = std::chrono::steady_clock::now();
    Runtime().run([]() -> Task<> {
        auto [socket, port] = LoopbackListener::open().value();
        Fd listener(socket.release());
        TaskSlot server;
        server.start(serve(&listener, "silence"));
        (void)co_await timeout(100ms, fetch({.url = "http://127.0.0.1:" + std::to_string(port)}));
    }());  // which waits for its threads
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 9s);
}

TEST(Url, LeadsWhereALinkLeads) {
    const Url page = Url::parse("https://Example.com/a/b?c#d").value();
    EXPECT_EQ(page.host, "example.com");
    EXPECT_EQ(page.port, 443);
    EXPECT_EQ(page.follow("../x?y")->text, "https://Example.com/x?y");
    EXPECT_EQ(page.follow("//u:p@[::1]:8/")->host, "::1");
    EXPECT_TRUE(page.follow("//u:p@[::1]:8/")->has_login);
    EXPECT_EQ(page.follow("http://other")->port, 80);
    for (const char* text : {"", "x", "https://", "https://a b/", "https://a:99999/"})
        EXPECT_FALSE(Url::parse(text)) << text;
}

}  // namespace
}  // namespace torvale
