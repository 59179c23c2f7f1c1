/*
 * Tests requests, URLs and local pages, with real sockets on loopback wherever a peer is needed.
 * `serve` plays a server with one fixed answer for `fetch`, and `ask` plays a browser for
 * `LocalPages`. Both sides are coroutines in one `Runtime`, so whatever blocks the loop's thread
 * holds up the peer as well.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <filesystem>

#include "async/fd_io.h"
#include "async/race.h"
#include "async/runtime.h"
#include "async/task_slot.h"
#include "ipc/endpoint.h"
#include "platform/local_socket.h"
#include "web/fetch.h"
#include "web/local_pages.h"
#include "web/url.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// Reads a request, says the same to everybody and hangs up.
Task<> serve(Fd* listener, std::string answer) {
    for (;;) {
        const auto client = co_await accept_client(listener);
        if (!client) co_return;
        std::array<uint8_t, 4096> room;
        (void)co_await read_some(client->get(), room);
        // Keeps the connection open without a word, for longer than the limits of the requests
        // made here.
        if (answer == "silence") co_await sleep(1h);
        (void)co_await send_all(client->get(), as_bytes(answer));
    }
}

TEST(Fetch, TellsWhatBecameOfARequest) {
    struct Case {
        std::string answer;
        // Status, X-Name and body with blanks between them, or words for a failure. "302  " ends
        // in two blanks because header and body are both empty.
        std::string outcome;
    };
    // With 10 bytes allowed, 11 are refused both when they are announced and when they just
    // arrive. A body cut off after 3 of 9 bytes, a hang-up and silence all come after the request
    // went out, so it may have arrived.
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
            // Declared after the listener and so destroyed before it, as the server's task holds a
            // pointer to it.
            TaskSlot server;
            // Opening the listener first yields a port number; closing it again leaves nobody
            // there, so that the connection is refused.
            if (c->outcome == "not sent")
                listener.reset();
            else
                server.start(serve(&*listener, c->answer));
            // The host's name needs no lookup, because `address` directs the connection to
            // loopback.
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
    // The call is dropped after 100 ms. If its thread went on regardless, it would stay for the
    // request's default limit of 30 s, and the runtime with it.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 9s);
}

TEST(Url, LeadsWhereALinkLeads) {
    const Url page = Url::parse("https://Example.com/a/b?c#d").value();
    EXPECT_EQ(page.host, "example.com");
    EXPECT_EQ(page.port, 443);
    // `text` keeps the host's capital letter; only `host` is put in lower case.
    EXPECT_EQ(page.follow("../x?y")->text, "https://Example.com/x?y");
    EXPECT_EQ(page.follow("//u:p@[::1]:8/")->host, "::1");
    EXPECT_TRUE(page.follow("//u:p@[::1]:8/")->has_login);
    EXPECT_EQ(page.follow("http://other")->port, 80);
    // In turn: nothing at all, no scheme, no host, a blank in the host, and a port above 65535.
    for (const char* text : {"", "x", "https://", "https://a b/", "https://a:99999/"})
        EXPECT_FALSE(Url::parse(text)) << text;
}

// What a program of that user gets for a request.
Task<std::string> ask(uid_t user, Url page, std::string target) {
    // Linux gives a new socket the file system user of the thread that makes it, so the switch is
    // needed for this one call only.
    setfsuid(user);
    Fd browser(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    setfsuid(geteuid());
    const sockaddr_in address{AF_INET, htons(page.port), {htonl(INADDR_LOOPBACK)}, {}};
    // The system completes the handshake from the listener's queue, so this may block briefly
    // although the accepting task runs on the same thread. Only afterwards is the socket made
    // non-blocking for the loop.
    EXPECT_EQ(connect(browser.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address),
              0);
    fcntl(browser.get(), F_SETFL, O_NONBLOCK);
    const std::string request = "GET " + target + " HTTP/1.1\r\nHost: x\r\n\r\n";
    (void)co_await send_all(&browser, as_bytes(request));
    std::array<uint8_t, 4096> room;
    const auto size = co_await read_some(&browser, room);
    // An error and a hang-up without an answer both come out as an empty string.
    co_return size ? std::string(as_text(Bytes(room).first(*size))) : "";
}

TEST(LocalPages, LeadThisUsersBrowserOnOnce) {
    Runtime().run([]() -> Task<> {
        const auto tracker = std::make_shared<TaskTracker>();
        const TaskScope scope(Loop::here(), tracker, Token());
        const std::string target = "https://web.example/handoff#ticket=x";
        const auto page = Url::parse(lead_once(scope, target).value());
        const std::string guard = ipc::guard_of_port(page->port);
        EXPECT_TRUE(connect_locally(guard));  // so no core connects
        constexpr uid_t kStranger = 61235;
        // Only root can take on another user's identity, so other accounts skip this step.
        if (getuid() == 0) EXPECT_EQ(co_await ask(kStranger, *page, page->path), "");
        // A wrong path must not use up the one redirect, which the next request still gets.
        EXPECT_THAT(co_await ask(getuid(), *page, "/"), StartsWith("HTTP/1.1 404 "));
        const std::string answer = co_await ask(getuid(), *page, page->path);
        EXPECT_THAT(answer, StartsWith("HTTP/1.1 302 "));
        EXPECT_THAT(answer, HasSubstr("\r\nLocation: " + target + "\r\n"));
        // Returns when `lead` has ended and its pages are gone, and the guard's file with them.
        co_await tracker->close_and_wait();  // there is nothing more to learn
        EXPECT_FALSE(std::filesystem::exists(guard));
    }());
}

}  // namespace
}  // namespace torvale
