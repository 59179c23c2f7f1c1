/*
 * Runs whole sign-ins over real loopback sockets, with a coroutine in the browser's place. Each
 * case has its own runtime in virtual time, so those that end in `TimedOut` don't take five
 * minutes. The sign-in starts first and leaves its start URL in `url`; two visits then connect to
 * the port in it, one silent and one with the case's request. At the end the sign-in's outcome and
 * the reply are checked against the case.
 */
#include "account/browser_sign_in.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <chrono>

#include "async/fd_io.h"
#include "async/runtime.h"
#include "async/task_set.h"
#include "base/number.h"

namespace torvale {
namespace {

using ::testing::HasSubstr;
using ::testing::MatchesRegex;
using ::testing::StartsWith;

// Plays the browser: asks for a target at the port that the start page was told.
Task<std::string> visit(std::string start_url, std::string request) {
    // 6 is the length of "&port=", so "&port=4711&locale=en" gives "4711".
    const size_t port = start_url.find("&port=") + 6;
    const auto number =
        parse_number<uint16_t>(start_url.substr(port, start_url.find('&', port) - port));
    Fd browser(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address{AF_INET, htons(*number), {htonl(INADDR_LOOPBACK)}, {}};
    // The socket still blocks here, so the connection stands when this returns; the kernel
    // completes it without the listener's code having to run. Only the reads and writes after it
    // need a non-blocking socket.
    EXPECT_EQ(connect(browser.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address),
              0);
    fcntl(browser.get(), F_SETFL, O_NONBLOCK);
    if (request.empty()) co_return "";
    EXPECT_TRUE(co_await send_all(&browser, as_bytes(request + " HTTP/1.1\r\nHost: x\r\n\r\n")));
    std::string reply;
    std::array<uint8_t, 4096> room;
    while (const auto size = co_await read_some(&browser, room)) {
        // Nothing read means that the other side has closed, which is how the end of the reply is
        // known.
        if (*size == 0) break;
        reply.append(room.begin(), room.begin() + *size);
    }
    co_return reply;
}

TEST(BrowserSignIn, TakesTheFirstAnswerThatIsOne) {
    struct Case {
        std::string target;
        std::string outcome;  // a ticket, a code, or nothing: it goes on waiting
    };
    const std::string ticket = "abcdefgh-12345._~";
    for (const Case& c :
         std::initializer_list<Case>{{"GET /auth/google?ticket=" + ticket, ticket},
                                     {"GET /auth/google?x=1&error=FORBIDDEN", "FORBIDDEN"},
                                     {"GET /auth/google?error=%3Cscript%3E", "GOOGLE_FAILED"},
                                     {"GET /favicon.ico", ""},
                                     {"POST /auth/google?ticket=" + ticket, ""},
                                     {"GET /auth/google?ticket=too_short", ""},
                                     {"GET /auth/google?error=FORBIDDEN&ticket=" + ticket, ""}}) {
        Runtime(0, Loop::Time::Virtual).run([](const Case* c) -> Task<> {
            std::string url;
            TaskSet<std::string> tasks;
            const auto sign_in = [](std::string* url) -> Task<std::string> {
                const auto ticket =
                    co_await sign_in_by({"https://api", "en", [url](const std::string& start) {
                                             return *url = start, true;
                                         }});
                if (ticket) co_return ticket->ticket;
                const auto* refusal = ticket.error().find<SignInRefusal>();
                EXPECT_TRUE(refusal || ticket.error().kind == ErrorKind::TimedOut);
                co_return refusal ? refusal->code : "";
            };
            tasks.start(sign_in(&url));
            // `url` is set already, as `start` runs the sign-in up to its first wait, which comes
            // after the browser is opened.
            EXPECT_THAT(url,
                        MatchesRegex("https://api/api/v1/auth/google/start\\?challenge="
                                     "[A-Za-z0-9_-]{43}&return_to=loopback&port=[0-9]+&locale=en"));
            tasks.start(visit(url, ""));  // as browsers do to be faster later
            tasks.start(visit(url, c->target));
            // Keyed by the order of the starts: 0 is the sign-in, 1 the silent visit, 2 the one
            // with the request.
            std::map<size_t, std::string> ends;
            while (tasks.is_owed())
                ends.insert(co_await tasks.next());
            EXPECT_EQ(ends[0], c->outcome) << c->target;
            EXPECT_THAT(ends[2], StartsWith(c->outcome.empty() ? "HTTP/1.1 404" : "HTTP/1.1 200"));
            // Of the outcomes only the ticket, 17 characters long, begins with a small 'a'; for it
            // the page must report success.
            if (c->outcome.size() > 15 && c->outcome[0] == 'a')
                EXPECT_THAT(ends[2], HasSubstr("You're signed in."));
        }(&c));
    }
}

}  // namespace
}  // namespace torvale
