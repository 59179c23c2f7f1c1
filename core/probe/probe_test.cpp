#include <gmock/gmock.h>

#include <map>

#include "async/runtime.h"
#include "async/task_set.h"
#include "http/testing.h"
#include "probe/outbound_address.h"
#include "probe/prober.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::SizeIs;

void run_virtual(auto test) {
    Runtime(0, Loop::Time::Virtual).run(test());
}

// What a service's servers say, one after the other. Status 0: nothing; 1: nothing in time.
struct Said {
    uint16_t status = 0;
    std::string body = "";
    std::string location = "";
    std::string path = "/api/";
};

Task<WebAnswer> say(Said said) {
    WebAnswer answer{.status = said.status, .path = said.path, .body = said.body, .time = 7ms};
    if (!said.location.empty()) answer.headers.add("Location", said.location);
    answer.outcome = said.status == 0   ? WebAnswer::Outcome::Failed
                     : said.status == 1 ? WebAnswer::Outcome::TimedOut
                                        : WebAnswer::Outcome::Received;
    if (!answer.has_come()) answer = {.outcome = answer.outcome};
    co_return answer;
}

// The status, the region and the address that a service's probe makes of what is said, if it asks
// for all of it.
std::string judge(std::string_view name, const std::vector<Said>& said) {
    return Runtime().run([](std::string_view name, const auto* said) -> Task<std::string> {
        size_t asked = 0;
        const AskWeb ask = [&](const WebQuestion& question) {
            Said next = asked < said->size() ? (*said)[asked++] : Said();
            // The beginning comes byte by byte, as far as it is wanted.
            for (size_t end = 0; question.is_enough && end < std::min(next.body.size(), 200uz);
                 ++end)
                if (question.is_enough(next.body.substr(0, end))) next.body.resize(end);
            return say(std::move(next));
        };
        const auto services = probed_services();
        const auto service = std::ranges::find(services, name, &ProbedService::name);
        const ServiceResult result = co_await service->probe(&ask);
        std::string text(word_of(result.status));
        for (const std::string& more : {result.region, result.ip})
            if (!more.empty()) text += " " + more;
        if (asked < said->size()) text += " too early";
        co_return text;
    }(name, &said));
}

TEST(ProbedServices, JudgeWhatTheirServersSay) {
    const std::string disney_device = R"({"assertion":"a b"})";
    const std::string disney_token = R"({"refresh_token" : "r\"})";
    const struct {
        std::string_view service;
        std::vector<Said> said;
        std::string_view result;
    } kCases[] = {
        {"google", {{204}}, "available"},
        {"google", {{429}}, "restricted"},
        {"google", {{0}}, "failed"},
        {"github", {{404}}, "unavailable"},
        {"github", {{1}}, "timeout"},

        {"youtube", {{200, "<b ID='Country-Code' x>\n deu </b> \"GL\":\"US\""}}, "available DE"},
        {"youtube",
         {{200, "YouTube Premium is NOT available in your country \"GL\" : \"cn\""}},
         "unsupported-region CN"},
        {"youtube", {{451}}, "restricted"},

        {"chatgpt",
         {{403, "Request is not allowed. Please try again later."},
          {200, "x\nloc=TW\nip=::ffff:192.0.2.7"},
          {200}},
         "available TW 192.0.2.7"},
        {"chatgpt", {{403, "Sorry, you have been blocked"}, {1}, {0}}, "blocked"},
        {"chatgpt", {{200, "hello"}, {0}, {400, "Unsupported_Country"}}, "unsupported-region"},
        {"chatgpt",
         {{200, "You may be connected to a disallowed ISP"}, {200, "locale=en"}, {200}},
         "disallowed-isp"},

        {"claude", {{500, "ip=192.0.2.1\nloc=HK"}}, "unsupported-region HK 192.0.2.1"},
        {"claude", {{200, "loc=DE"}}, "available DE"},
        {"claude", {{200, "<html>"}}, "failed"},

        {"gemini", {{200, "x,2,1,200,\"DEU\""}}, "available DE"},
        {"gemini", {{200, "x,2,1,200,\"RUS\""}}, "unsupported-region RU"},
        {"gemini", {{200, "x,2,1,200,\"rus\""}}, "failed"},
        {"gemini", {{200, "x,2,1,200,\"D"}}, "failed"},

        {"netflix", {{200, R"({"targets":[{"location":{"country":"DE"}}]})"}}, "available DE"},
        {"netflix", {{403, "{}"}}, "blocked"},
        {"netflix", {{200, R"({"targets":[]})"}, {404}, {404}}, "originals-only"},
        {"netflix", {{200, R"({"targets":{"location":7}})"}, {200}, {403}}, "unsupported-region"},
        {"netflix",
         {{0}, {404}, {200}, {302, "", "https://www.netflix.com/de-en/title/8"}},
         "available DE"},
        {"netflix", {{0}, {200}, {200}, {302, "", "/de/"}}, "available"},
        {"netflix", {{1}, {500}, {500}}, "unavailable"},
        {"netflix", {{1}, {500}, {1}}, "timeout"},

        {"disney-plus",
         {{200, disney_device},
          {200, disney_token},
          {200, R"({"countryCode":"DE","inSupportedLocation":true})"}},
         "available DE"},
        {"disney-plus",
         {{200, disney_device},
          {200, disney_token},
          {200, R"({"countryCode":"DE","inSupportedLocation":false})"}},
         "coming-soon DE"},
        {"disney-plus", {{200, disney_device}, {200, disney_token}, {200, "{}"}}, "unavailable"},
        {"disney-plus", {{200, disney_device}, {200, disney_token}, {500, "{}"}}, "failed"},
        {"disney-plus", {{200, disney_device}, {400, "forbidden-location"}}, "blocked"},
        {"disney-plus", {{200, disney_device}, {1}}, "timeout"},
        {"disney-plus", {{403}}, "blocked"},

        {"prime-video", {{200, R"("currentTerritory":"DE")"}}, "available DE"},
        {"prime-video",
         {{200, R"("isServiceRestricted" "currentTerritory":"CN")"}},
         "unsupported-region"},
        {"prime-video", {{200}}, "failed"},

        {"spotify", {{200, R"({"countryCode":"DE"})"}}, "available DE"},
        {"spotify", {{200, "", "", "/at-de/download/?x"}}, "available AT"},
        {"spotify", {{451}}, "unsupported-region"},
        {"spotify", {{500}}, "unavailable"},

        {"tiktok", {{200, R"("webapp.app-context":{"a":1,"region":"JP"})"}}, "available JP"},
        {"tiktok", {{200, "TikTok is not available"}}, "unsupported-region"},
        {"tiktok", {{500}}, "failed"},

        {"discord", {{200, R"({"country_code": "DE"})"}}, "available DE"},
        {"discord", {{404, R"({"country_code": "DE"})"}}, "unavailable"},

        {"bilibili", {{200, R"({"code":0})"}}, "available CN"},
        {"bilibili", {{200, R"({"code":-10403})"}, {200, R"( { "code" : 0})"}}, "available"},
        {"bilibili", {{200, R"({"message":"","code":0})"}}, "failed"},
    };
    setenv("TORVALE_DISNEY_TOKEN", "t", 1);
    for (const auto& test : kCases)
        EXPECT_EQ(judge(test.service, test.said), test.result) << test.service;
    for (const ProbedService& service : probed_services())  // whatever it makes of that
        judge(service.name,
              std::vector<Said>(4, {200, "{\"code\":\xff" + std::string(1 << 20, '{')}));
}

TEST(OutboundAddress, IsThatOfSomebodyOnTheInternet) {
    const std::pair<std::string_view, bool> kCases[] = {
        {"ip=10.1.2.3 via 198.51.100.7", true},
        {"<p>::ffff:203.0.113.9</p>", true},
        {"2001:db8::7", true},
        {"192.168.1.1, fe80::1, 100.64.0.1", false},
        {"version 1.2.3", false},
        {"", false},
    };
    for (const auto& [text, is_there] : kCases)
        EXPECT_EQ(tells_public_address(text), is_there) << text;
}

// Pages that answer after a while, by their names, with an address or without.
struct Pages {
    struct Page {
        Clock::duration takes;
        bool knows;
    };
    std::map<std::string, Page> all;
    std::vector<std::string> asked;
    Clock::time_point start = Clock::now();

    Task<WebAnswer> answer(std::string url) {
        asked.push_back(url + "@" + std::to_string((Clock::now() - start) / 1ms));
        const Page page = all.at(url);
        co_await sleep(page.takes);
        co_return WebAnswer{.outcome = WebAnswer::Outcome::Received,
                            .status = 200,
                            .body = page.knows ? "203.0.113.7" : "none"};
    }
    Task<std::string> find(std::vector<std::string> urls) {
        const auto found = co_await find_outbound_address(
            std::move(urls), [this](const WebQuestion& question) { return answer(question.url); });
        co_return found ? found->url : found.error().text();
    }
};

TEST(OutboundAddress, IsAskedOfTheNextPageAfterAFailureOrAWhile) {
    run_virtual([]() -> Task<> {
        Pages pages{{{"slow", {1h, true}}, {"bad", {100ms, false}}, {"good", {300ms, true}}}, {}};
        EXPECT_EQ(co_await pages.find({"bad", "slow", "slow", "good"}), "good");
        EXPECT_THAT(pages.asked, ElementsAre("bad@0", "slow@100", "slow@800", "good@1600"));
        EXPECT_EQ(co_await pages.find({"bad", "bad"}), "no page tells the address");
        EXPECT_EQ(co_await pages.find({}), "no page tells the address");
    });
}

// Two services that a test can hold back, behind servers that never answer.
struct Bench {
    static inline int running = 0, most = 0;

    static Task<ServiceResult> linger(const AskWeb*) {
        struct Count {
            Count() { most = std::max(most, ++running); }
            ~Count() { --running; }
        } count;
        co_await sleep(1s);
        co_return ServiceResult{.status = ServiceStatus::Available};
    }
    static Task<ServiceResult> ask(const AskWeb* ask) {
        const WebAnswer answer = co_await (*ask)({.url = "http://host/"});
        co_return ServiceResult{.status = answer.outcome == WebAnswer::Outcome::TimedOut
                                              ? ServiceStatus::TimedOut
                                              : ServiceStatus::Failed};
    }
    static Task<ServiceResult> stumble(const AskWeb*) { throw std::logic_error("a mistake"); }
    static constexpr ProbedService kServices[] = {
        {"a", linger}, {"b", linger}, {"mute", ask}, {"broken", stumble}};

    std::shared_ptr<http::testing::Web> web = std::make_shared<http::testing::Web>(
        TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token()),
        [](http::Request*) -> Task<http::Reply> {
            co_await sleep(1h);
            co_return http::Reply();
        });
    RouteStamp stamp{.epoch = 5, .version = 2};
    Prober prober{
        {web, [] { return http::Client::Security(); }, [this] { return stamp; }, kServices}};

    Task<std::string> check(std::vector<std::string> names, uint64_t limit = 0) {
        std::string text;
        const auto list = co_await prober.check_services({"", std::move(names), limit});
        for (const ipc::ServiceItem& item : list.items)
            text += item.name + " " + item.status + ", ";
        co_return text;
    }
    Task<std::string> find(Clock::duration wait = 0s) {
        co_await sleep(wait);
        const auto found = co_await prober.find_address({"", {"http://host/"}, 2000});
        co_return found.error.value_or("none") + " " + std::to_string(found.epoch);
    }
};

TEST(Prober, RunsAFewAtATimeInTheOrderThatWasWanted) {
    run_virtual([]() -> Task<> {
        Bench bench;
        const auto start = Clock::now();
        EXPECT_EQ(co_await bench.check({"b", "what", "a", "b", "a", "a"}),
                  "b available, a available, b available, a available, a available, ");
        EXPECT_EQ((Clock::now() - start) / 1s, 2);
        EXPECT_EQ(Bench::most, 4);
        EXPECT_EQ(co_await bench.check({"mute"}, 300), "mute timeout, ");
        EXPECT_EQ((Clock::now() - start) / 100ms, 26);  // it gets another chance
        EXPECT_EQ(co_await bench.check({"broken", "a"}), "broken failed, a available, ");
        EXPECT_EQ(co_await bench.check({"what"}), "");
    });
}

TEST(Prober, LetsNewerCallsTakeOver) {
    run_virtual([]() -> Task<> {
        Bench bench;
        auto second = [](Bench* bench) -> Task<std::string> {
            co_await sleep(500ms);
            co_return co_await bench->check({"b"});
        };
        TaskSet<std::string> calls;
        calls.start(bench.check({"a", "b"}));
        calls.start(second(&bench));
        EXPECT_EQ((co_await calls.next()).second, "a available, b failed, ");
        EXPECT_EQ((co_await calls.next()).second, "b available, ");

        const auto start = Clock::now();
        calls.start(bench.find());
        calls.start(bench.find(100ms));  // which lets the first one go on
        co_await sleep(1s);
        bench.stamp.epoch = 6;
        calls.start(bench.find());
        EXPECT_EQ((co_await calls.next()).second, "failed 5");
        EXPECT_EQ((co_await calls.next()).second, "failed 5");
        EXPECT_EQ((Clock::now() - start) / 1s, 1);
        EXPECT_EQ((co_await calls.next()).second, "timeout 6");
        EXPECT_EQ((Clock::now() - start) / 1s, 3);
    });
}

TEST(ProbeWeb, ReadsNoMoreThanItNeeds) {
    Runtime().run([]() -> Task<> {
        const auto web = std::make_shared<http::testing::Web>(
            TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token()),
            [](http::Request* request) -> Task<http::Reply> {
                http::Reply reply;
                reply.body = request->head.target + std::string(500'000, 'x') + "mark" +
                             std::string(500'000, 'y');
                co_return reply;
            });
        ProbeWeb probe(web, [] { return http::Client::Security(); });
        const auto ask = [&](WebQuestion question) {
            question.url = "http://host/a?b";
            return probe.ask(std::move(question), "", 10s);
        };
        const WebAnswer cut = co_await ask({.most = 1000});
        EXPECT_THAT(cut.body, SizeIs(1000));
        EXPECT_EQ(cut.path, "/a?b");
        EXPECT_THAT(cut.chain, ElementsAre("node", "group"));
        EXPECT_EQ((co_await ask({})).body, "");

        const auto has_mark = [](std::string_view text) { return text.contains("mark"); };
        const WebAnswer enough = co_await ask({.most = 8 << 20, .is_enough = has_mark});
        EXPECT_TRUE(has_mark(enough.body));
        EXPECT_LT(enough.body.size(), 700'000);
        EXPECT_FALSE((co_await probe.ask({.url = "http://host/"}, "broken", 10s)).has_come());
    }());
}

}  // namespace
}  // namespace torvale
