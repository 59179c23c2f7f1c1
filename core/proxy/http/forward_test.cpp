/*
 * Checks the rewritten heads as whole texts, so that order, spelling and line ends count as well.
 * Scripted streams feed the real head readers, whose results go through forward_request() and
 * forward_response(). The first test covers requests, both ordinary ones in a table and upgrades;
 * the second covers answers from a server and from the proxy itself.
 */
#include "proxy/http/forward.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "async/runtime.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace testing;

http::RequestHead request(std::string_view text) {
    ScriptedStream stream(text);
    StreamReader reader(stream);
    // The reader is a coroutine, so a Runtime of its own drives it to the end. must() stands for
    // input that the test expects to be readable.
    return must(Runtime().run(http::read_request_head(&reader, 10'000)));
}

http::ResponseHead response(std::string_view text) {
    ScriptedStream stream(text);
    StreamReader reader(stream);
    return must(Runtime().run(http::read_response_head(&reader, 10'000)));
}

// Puts the result into one string: destination, TLS name and head, or just the status of a
// refusal. The request claims HTTP/1.0, so a head with HTTP/1.1 shows that the version isn't
// copied.
std::string forwarded(const std::string& line, const std::string& headers, bool upgrade = false) {
    const auto forward =
        forward_request(request(line + " HTTP/1.0\r\n" + headers + "\r\n"), {}, upgrade);
    if (!forward) return std::to_string(forward.error());
    return fmt::format("{}:{} {}\n{}", forward->destination.host_text(),
                       forward->destination.port(), forward->tls_name, forward->head);
}

TEST(HttpForward, SendsTheServerARequestOfItsOwn) {
    // Adds the blank line that ends a head. The part before it keeps its trailing space when there
    // is no TLS name, as in "a.org:80 ".
    const auto expect = [](std::string to, std::string head) { return to + "\n" + head + "\r\n"; };
    // The cases go from targets and ports over Host lines, logins and dropped headers to refusals.
    // Those with ftp and ws give 502, the malformed ones 400.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"GET http://a.org/a?b#c", "", expect("a.org:80 ", "GET /a?b HTTP/1.1\r\nHost: a.org\r\n")},
        {"GET http://a.org?x", "", expect("a.org:80 ", "GET /?x HTTP/1.1\r\nHost: a.org\r\n")},
        {"GET HTTP://a.org:80", "", expect("a.org:80 ", "GET / HTTP/1.1\r\nHost: a.org\r\n")},
        {"GET https://a.org:80/", "",
         expect("a.org:80 a.org", "GET / HTTP/1.1\r\nHost: a.org:80\r\n")},
        {"GET https://a.org./", "",
         expect("a.org:443 a.org.", "GET / HTTP/1.1\r\nHost: a.org.\r\n")},
        {"GET http://[::1]:8080/", "",
         expect("::1:8080 ", "GET / HTTP/1.1\r\nHost: [::1]:8080\r\n")},
        {"GET http://a.org/", "hOST: b.org:81\r\n",
         expect("a.org:80 ", "GET / HTTP/1.1\r\nHost: a.org\r\n")},
        {"GET http://u:p%40:x@a.org/", "A: b\r\n",
         expect("a.org:80 ",
                "GET / HTTP/1.1\r\nHost: a.org\r\nA: b\r\nAuthorization: Basic dTpwQDp4\r\n")},
        {"GET http://u:p@a.org/", "authorization: x\r\n",
         expect("a.org:80 ", "GET / HTTP/1.1\r\nHost: a.org\r\nauthorization: x\r\n")},
        {"GET http://a.org/",
         "X-1: 1\r\nProxy-Connection: x\r\nProxy-Authorization: x\r\nTE: x\r\nUpgrade: x\r\n"
         "Connection: x-Foo , keep-alive\r\nX-Foo: x\r\nKeep-Alive: x\r\nTrailer: x\r\nx-1: 2\r\n",
         expect("a.org:80 ", "GET / HTTP/1.1\r\nHost: a.org\r\nX-1: 1\r\nx-1: 2\r\n")},
        {"GET /", "Host: a.org\r\n", "400"},
        {"GET http://a:b:c/", "", "400"},
        {"GET http://a:99999/", "", "400"},
        {"GET http://.../", "", "400"},
        {"GET http://a.org/", "Host: a.org\r\nHost: a.org\r\n", "400"},
        {"GET ftp://a.org/", "", "502"},
        {"GET ws://a.org/", "", "502"},
    };
    // The request line is printed on failure, since the table gives its cases no names.
    for (const auto& [line, headers, expected] : cases)
        EXPECT_EQ(forwarded(line, headers), expected) << line;

    // Keep-Alive is dropped from ordinary requests, but here all three lines have to arrive
    // unchanged.
    const std::string upgrade = "Connection: Upgrade\r\nUpgrade: x\r\nKeep-Alive: x\r\n";
    EXPECT_EQ(forwarded("GET wss://a.org/", upgrade, true),
              expect("a.org:443 a.org", "GET / HTTP/1.1\r\nHost: a.org\r\n" + upgrade));
    // Without a URL the server comes from the Host line, with port 80 and in the clear.
    EXPECT_EQ(forwarded("GET /x", "Host: a.org\r\n" + upgrade, true),
              expect("a.org:80 ", "GET /x HTTP/1.1\r\nHost: a.org\r\n" + upgrade));
    // The same request without a Host line names no server at all.
    EXPECT_EQ(forwarded("GET /x", upgrade, true), "400");
}

TEST(HttpForward, PassesAnswersOn) {
    const http::BodyFraming sized{http::BodyFraming::Form::Sized, 3};
    // "Connection: x" has to take "X: y" with it although the case differs, and the missing reason
    // has to be filled in.
    const auto answer = response(
        "HTTP/1.0 418\r\nConnection: x\r\nX: y\r\nA: b\r\n"
        "Proxy-Authenticate: x\r\nContent-Length: 3\r\n\r\n");
    // Content-Length comes after A because the old line is dropped and a new one written from
    // `sized`.
    EXPECT_EQ(forward_response(answer, sized, false, Persistence::KeepAlive),
              "HTTP/1.0 418 Status\r\nA: b\r\nContent-Length: 3\r\nProxy-Connection: keep-alive\r\n"
              "Connection: keep-alive\r\nKeep-Alive: timeout=4\r\n\r\n");
    const auto upgrade =
        response("HTTP/1.1 101 On\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
    // Unsaid adds no lines, so the server's own Connection line stays the only one.
    EXPECT_EQ(forward_response(upgrade, {}, true, Persistence::Unsaid),
              "HTTP/1.1 101 On\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
    // A 407 has to say which kind of login is wanted.
    EXPECT_EQ(status_response(1, 407, Persistence::Close),
              "HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic\r\n"
              "Content-Length: 0\r\nConnection: close\r\n\r\n");
}

}  // namespace
}  // namespace torvale
