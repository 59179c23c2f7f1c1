#include "realm/service.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "async/race.h"
#include "async/runtime.h"
#include "net/pipe.h"
#include "net/testing.h"

namespace torvale::realm {
namespace {

using namespace std::chrono_literals;
using namespace torvale::testing;

const std::string kNonce(32, 'a'), kObfs(64, 'B');
const std::string kOne = R"({"addresses":["192.0.2.1:1"]})";
const std::string kMeeting =
    R"({"addresses":["192.0.2.9:9"],"nonce":")" + kNonce + R"(","obfs":")" + kObfs + "\"}";

struct Fixture {
    explicit Fixture(ServiceOptions options = {.token = "word"})
        : service(std::make_shared<Service>(
              options, must(Pattern::compile("^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$")))) {}
    ~Fixture() { scope.token().cancel(); }

    std::unique_ptr<Stream> connect() {
        auto [near, far] = make_pipe();
        scope.spawn(Service::serve(service, std::move(far), *IpAddress::parse("192.0.2.1"), scope));
        return std::move(near);
    }

    // The status and the body.
    Task<std::string> ask(std::string line, std::string token, std::string body = "") {
        const auto stream = connect();
        co_await say(stream.get(), line, token, body);
        std::string answer;
        while (!answer.ends_with("\n")) {
            const auto piece = co_await stream->read();
            if (!piece || piece->empty()) break;
            answer += as_text(piece->data());
        }
        EXPECT_TRUE(answer.contains("\r\nDate: "));
        co_return answer.substr(9, 3) + " " + answer.substr(answer.find("\r\n\r\n") + 4);
    }
    static Task<> say(Stream* stream, std::string line, std::string token, std::string body) {
        must(co_await stream->write(as_bytes(fmt::format(
            "{} HTTP/1.1\r\nHost: a\r\nAuthorization: Bearer {}\r\nContent-Length: {}\r\n\r\n{}",
            line, token, body.size(), body))));
    }

    Task<std::string> enter(std::string realm) {
        const std::string answer = co_await ask("POST /v1/" + realm, "word", kOne);
        EXPECT_EQ(answer.size(), 63u) << answer;
        co_return answer.substr(19, 32);
    }

    TaskScope scope{Loop::here(), std::make_shared<TaskTracker>(), Token()};
    std::shared_ptr<Service> service;
};

void run(Task<> task) {
    Runtime(0, Loop::Time::Virtual).run(std::move(task));
}

std::string refusal(std::string status, std::string code, std::string message) {
    return status + R"( {"error":")" + code + R"(","message":")" + message + "\"}\n";
}

TEST(RealmService, SaysWhatIsWrongWithARequest) {
    run([]() -> Task<> {
        Fixture world;
        const std::string session = co_await world.enter("r");
        const std::string bad = "bad_request", nobody = "invalid_token";
        const auto many = [](int count) {
            std::string list;
            for (int i = 0; i < count; ++i)
                list += (i ? "," : "") + std::string("\"1.1.1.1:1\"");
            return R"({"addresses":[)" + list + "]}";
        };
        const std::string unknown = refusal("404", "not_found", "unknown path");
        const std::string wrong_method = refusal("405", bad, "method not allowed");
        const std::string invalid = refusal("400", bad, "invalid json");
        const std::string no_address = refusal("400", bad, "at least one address required");
        const std::string no_session = refusal("401", nobody, "invalid session token");
        struct Case {
            std::string line, token, body, expected;
        };
        const Case cases[] = {
            {"GET /v1/r", "word", "", wrong_method},
            {"POST /v1/r/events?x", session, "", wrong_method},
            {"POST /x/r", "word", "", unknown},
            {"POST /v1/r/", "word", "", unknown},
            {"POST /v1/r/other", "word", "", unknown},
            {"POST /v1/-r", "nobody", "", refusal("400", bad, "invalid realm name")},
            {"POST /v1/a", "nobody", "", refusal("401", nobody, "invalid realm token")},
            {"POST /v1/a", "word", "", invalid},
            {"POST /v1/a", "word", std::string(4097, ' '), invalid},
            {"POST /v1/a", "word", "[]", invalid},
            {"POST /v1/a", "word", "null", no_address},
            {"POST /v1/a", "word", many(0), no_address},
            {"POST /v1/a", "word", many(9), refusal("400", bad, "too many addresses (max 8)")},
            {"POST /v1/a", "word", R"({"addresses":["1.1.1.1"]})",
             refusal("400", bad, "invalid address: 1.1.1.1")},
            {"POST //v1/%72", "word", R"({"addresses":[],"x":[1],"addresses":["[::1]:1"]})",
             refusal("409", "realm_taken", "realm already registered")},
            {"POST /v1/a/connect", "word", kMeeting,
             refusal("404", "realm_not_found", "realm not registered")},
            {"POST /v1/r/connect", "word", kOne,
             refusal("400", bad, "nonce must be 32 hex characters")},
            {"POST /v1/r/connects/" + std::string(32, 'g'), session, kOne,
             refusal("400", bad, "nonce must be valid hex")},
            {"POST /v1/r/connects/" + kNonce, "word", kOne, no_session},
            {"POST /v1/r/connects/" + kNonce, session, kOne,
             refusal("404", "attempt_not_found", "no pending attempt for nonce")},
            {"POST /v1/r/heartbeat", "word", "", no_session},
            {"POST /v1/r/heartbeat", session, "", "200 {\"ttl\":60}\n"},
            {"DELETE /v1/r", session, "", "204 "},
            {"DELETE /v1/r", session, "", no_session},
        };
        for (const auto& [line, token, body, expected] : cases)
            EXPECT_EQ(co_await world.ask(line, token, body), expected) << line << " " << body;
    }());
}

TEST(RealmService, HoldsItsLimits) {
    run([]() -> Task<> {
        Fixture world({.token = "word",
                       .max_realms = 3,
                       .max_realms_per_ip = 2,
                       .trusted_proxy_header = "X-Client"});
        const std::string session = co_await world.enter("a");
        (void)co_await world.enter("b");
        EXPECT_EQ(co_await world.ask("POST /v1/c", "word", kOne),
                  refusal("429", "ip_limit_reached", "per-ip realm limit reached"));
        const std::string elsewhere = " HTTP/1.1\r\nX-Client: 198.51.100.1, 192.0.2.1\r\nX: ";
        EXPECT_TRUE(
            (co_await world.ask("POST /v1/c" + elsewhere, "word", kOne)).starts_with("200"));
        EXPECT_EQ(co_await world.ask("POST /v1/d", "word", kOne),
                  refusal("429", "realm_limit_reached", "global realm limit reached"));

        // Clients that wait, and one too many.
        const auto meeting = [](int number) {
            std::string text = kMeeting;
            return text.replace(text.find(kNonce), 32, fmt::format("{:032}", number));
        };
        std::vector<std::unique_ptr<Stream>> clients;
        for (int i = 0; i < 16; ++i) {
            clients.push_back(world.connect());
            co_await Fixture::say(clients.back().get(), "POST /v1/a/connect", "word", meeting(i));
        }
        co_await sleep(1s);
        const std::string busy =
            refusal("503", "rate_limited", "too many in-flight connect attempts");
        EXPECT_EQ(co_await world.ask("POST /v1/a/connect", "word", meeting(99)), busy);
        clients.pop_back();  // the server has heard nothing yet, though
        co_await sleep(1s);
        EXPECT_EQ(co_await world.ask("POST /v1/a/connect", "word", meeting(99)),
                  refusal("503", "rate_limited", "server event buffer full"));

        // A server that says nothing for a minute is gone.
        co_await sleep(62s);
        EXPECT_TRUE((co_await world.ask("POST /v1/a", "word", kOne)).starts_with("200"));
    }());
}

// Waits until the stream has brought this text.
Task<> hear(Stream* stream, std::string text) {
    std::string heard;
    while (!heard.contains(text)) {
        const auto piece = co_await timeout(20s, stream->read());
        if (!piece || piece->empty()) throw std::runtime_error("no " + text + " in " + heard);
        heard += as_text(piece->data());
    }
}

TEST(RealmService, BringsClientsAndServersTogether) {
    run([]() -> Task<> {
        Fixture world;
        const std::string session = co_await world.enter("r");
        const auto client = world.connect();  // before the server listens
        co_await Fixture::say(client.get(), "POST /v1/r/connect", "word", kMeeting);
        co_await sleep(1ms);
        const auto old = world.connect(), events = world.connect();
        co_await Fixture::say(old.get(), "GET /v1/r/events", session, "");
        co_await hear(old.get(), "event: punch\ndata: " + kMeeting + "\n\n");
        EXPECT_EQ(co_await world.ask("POST /v1/r/connects/" + kNonce, session,
                                     R"({"addresses":["192.0.2.2:2"]})"),
                  "204 ");
        co_await hear(client.get(), R"({"addresses":["192.0.2.2:2"],"nonce")");

        // The newest stream hears what comes, and the one before it ends.
        co_await Fixture::say(events.get(), "GET /v1/r/events", session, "");
        co_await hear(old.get(), "0\r\n\r\n");
        (void)co_await world.ask("POST /v1/r/heartbeat", session);
        co_await hear(events.get(), "event: heartbeat_ack\ndata: {\"ttl\":60}\n\n");

        // Without an answer, the client gets what the server has said before.
        const auto start = Clock::now();
        EXPECT_TRUE((co_await world.ask("POST /v1/r/connect", "word", kMeeting))
                        .starts_with(R"(200 {"addresses":["192.0.2.1:1"],)"));
        EXPECT_EQ((Clock::now() - start) / 1s, 10);
    }());
}

}  // namespace
}  // namespace torvale::realm
