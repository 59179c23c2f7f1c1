#include "dns/resolver.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "async/race.h"
#include "async/runtime.h"
#include "dns/testing.h"
#include "log/log_watch.h"

namespace torvale::dns {
namespace {

using namespace testing;
using namespace std::chrono_literals;

using Servers = std::vector<std::shared_ptr<FakeUpstream>>;

std::shared_ptr<FakeUpstream> server(std::string name = "one") {
    return std::make_shared<FakeUpstream>(std::move(name));
}

std::shared_ptr<Resolver> resolver_of(const Servers& servers, const Servers& fallback = {},
                                      std::chrono::milliseconds ipv6_wait = 100ms) {
    ServerChoice choice{.main = {servers.begin(), servers.end()}};
    choice.fallback = {fallback.begin(), fallback.end()};
    return std::make_shared<Resolver>(ResolverSettings{std::move(choice), ipv6_wait}, test_scope(),
                                      nullptr);
}

// The first address, or the error.
Task<std::string> ask(std::shared_ptr<Resolver> resolver, std::string name = "a.test",
                      ResolvePurpose purpose = ResolvePurpose::App) {
    const auto answer = co_await resolver->answer(query_for(name), {purpose});
    if (!answer) co_return answer.error().text();
    const auto addresses = addresses_in(answer->message->answers);
    co_return addresses.empty() ? "nothing" : addresses[0].text();
}

TEST(Resolver, AsksOnceForMany) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        upstream->says({address("a.test", "1.1.1.1", 60)});
        upstream->delay = 1s;
        const auto resolver = resolver_of({upstream});
        // The first to ask goes away before the answer comes.
        EXPECT_FALSE(co_await timeout(500ms, resolver->answer(query_for("A.test"), {})));
        EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
        EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
        EXPECT_EQ(upstream->asked, 1);

        resolver->clear();
        (void)co_await race(ask(resolver), ask(resolver, "a.test", ResolvePurpose::ProxyServer));
        EXPECT_EQ(upstream->asked, 3);
    }());
}

TEST(Resolver, RefreshesWhatHasExpired) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        upstream->says({address("a.test", "1.1.1.1", 10)});
        const auto resolver = resolver_of({upstream});
        EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
        co_await sleep(7s);
        const Answer fresh = (co_await resolver->answer(query_for("a.test"), {})).value();
        EXPECT_EQ(fresh.copy().answers[0].ttl, 3u);

        // The old answer is given out once more while the new one is on its way, and no longer when
        // the new one must not be kept.
        co_await sleep(4s);
        upstream->says({address("a.test", "2.2.2.2", 0)});
        upstream->delay = 1s;
        const Answer stale = (co_await resolver->answer(query_for("a.test"), {})).value();
        EXPECT_EQ(stale.copy().answers[0].ttl, 1u);
        EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
        EXPECT_EQ(upstream->asked, 2);
        co_await sleep(2s);
        EXPECT_EQ(co_await ask(resolver), "2.2.2.2");
        EXPECT_EQ(co_await ask(resolver), "2.2.2.2");
        EXPECT_EQ(upstream->asked, 4);

        upstream->says({address("a.test", "3.3.3.3", 10)});
        const auto strict = std::make_shared<Resolver>(
            ResolverSettings{.servers = {.main = {upstream}}, .longest_stale = 0h}, test_scope(),
            nullptr);
        EXPECT_EQ(co_await ask(strict), "3.3.3.3");
        co_await sleep(10s);
        upstream->says({address("a.test", "4.4.4.4", 10)});
        EXPECT_EQ(co_await ask(strict), "4.4.4.4");
    }());
}

TEST(Resolver, SharesOnlyWhatSuitsAll) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        upstream->reply = [](const Message& query) {
            EXPECT_TRUE(query.recursion_desired);
            Message answer = respond(query, Code::NoError);
            answer.answers = {address("a.test", "1.1.1.1", 60)};
            return answer;
        };
        const auto resolver = resolver_of({upstream});
        Message with_signatures = query_for("a.test");
        with_signatures.edns = Edns{.dnssec_ok = true};
        Message unchecked = query_for("a.test");
        unchecked.checking_disabled = true;
        Message from_cache_only = query_for("a.test");
        from_cache_only.recursion_desired = false;
        for (const Message& query :
             {from_cache_only, query_for("a.test"), with_signatures, unchecked})
            EXPECT_TRUE(co_await resolver->answer(query, {}));
        EXPECT_EQ(upstream->asked, 3);
    }());
}

TEST(Resolver, KeepsOddClientsFromSpoilingNamesForOthers) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        constexpr Code kBadVersion{16}, kBadCookie{23};
        const auto upstream = server();
        upstream->reply = [](const Message& query) {
            const Edns edns = query.edns.value_or(Edns());
            Message answer = respond(query, edns.version           ? kBadVersion
                                            : edns.options.empty() ? Code::NoError
                                                                   : kBadCookie);
            answer.answers = {address("a.test", "1.1.1.1", 60)};
            return answer;
        };
        upstream->delay = 1s;
        const auto resolver = resolver_of({upstream});
        Message odd = query_for("a.test");
        odd.edns = Edns{.version = 1};
        EXPECT_EQ((co_await resolver->answer(odd, {}))->message->code, Code::NoError);
        resolver->clear();
        odd.edns = Edns{.options = {0, 10, 0, 1, 0}};
        const auto asks_oddly = [](auto resolver, Message odd) -> Task<> {
            EXPECT_EQ((co_await resolver->answer(odd, {}))->message->code, Code::ServerFailure);
            co_await sleep(1h);
        };
        EXPECT_EQ(std::get<1>(co_await race(asks_oddly(resolver, odd), ask(resolver))), "1.1.1.1");
        resolver->clear();
        (void)co_await resolver->answer(odd, {});
        EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
    }());
}

TEST(Resolver, KeepsNoHugeAnswers) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        const auto resolver = resolver_of({upstream});
        for (const int addresses : {100, 3900}) {
            upstream->says(std::vector(addresses, address("a.test", "1.1.1.1", 60)));
            EXPECT_EQ(co_await ask(resolver, std::to_string(addresses)), "1.1.1.1");
        }
        EXPECT_EQ(resolver->cached_answers(), 1u);
    }());
}

TEST(Resolver, AnswersBesideManyQuestionsForSilentNames) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        struct SilentForMost final : Upstream {
            std::shared_ptr<int> waiting = std::make_shared<int>(0);
            Task<Result<Message>> exchange(Message query, Asker) override {
                const std::shared_ptr<void> socket(nullptr, [&](void*) { --*waiting; });
                ++*waiting;
                if (query.questions[0].name.text() != "a.test") co_await sleep(1h);
                Message answer = respond(query, Code::NoError);
                answer.answers = {address("a.test", "1.1.1.1", 60)};
                co_return answer;
            }
            std::string name() const override { return ""; }
        };
        const auto upstream = std::make_shared<SilentForMost>();
        const auto resolver = std::make_shared<Resolver>(ResolverSettings{{.main = {upstream}}},
                                                         test_scope(), nullptr);
        const TaskScope scope = test_scope();
        std::string first, last;
        const auto ask_into = [](auto resolver, std::string name, std::string* said) -> Task<> {
            *said = co_await ask(resolver, std::move(name));
        };
        scope.start_until_cancelled(ask_into(resolver, "first", &first));
        for (int i = 0; i < 10'400; ++i) {
            co_await sleep(1us);
            (void)co_await timeout(0s, resolver->answer(query_for(std::to_string(i)), {}));
        }
        scope.start_until_cancelled(ask_into(resolver, "last", &last));
        EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
        EXPECT_EQ(first, "too many DNS questions are waiting");
        EXPECT_EQ(last, "");
        EXPECT_LT(*upstream->waiting, 6000);
    }());
}

TEST(Resolver, TriesOnceMoreAfterAFailure) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        upstream->fails("down");
        upstream->delay = 1s;
        const auto resolver = resolver_of({upstream});
        EXPECT_EQ(co_await ask(resolver), "all DNS requests failed, first error: down");
        upstream->says({address("a.test", "1.1.1.1", 60)});
        EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
        EXPECT_EQ(upstream->asked, 2);

        upstream->delay = 1h;
        EXPECT_EQ(co_await ask(resolver, "b.test"),
                  "all DNS requests failed, first error: dns exchange timed out");
        co_await sleep(1min);
        EXPECT_EQ(upstream->asked, 4);
    }());
}

TEST(Resolver, TellsOnceThatTheServersAreSilent) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        const auto resolver = resolver_of({upstream});
        LogWatch log(LogLevel::Info, LogWatch::Scope::Forced);
        upstream->says({}, Code::ServerFailure);
        for (int i = 0; i < 6; ++i)
            (void)co_await ask(resolver, fmt::format("broken{}.test", i));
        EXPECT_EQ(log.take().lines.size(), 0u);

        upstream->reply = [](const Message&) { return fail(ErrorKind::TimedOut); };
        for (int i = 0; i < 6; ++i)
            (void)co_await ask(resolver, fmt::format("silent{}.test", i));
        EXPECT_THAT(log.take().lines.at(0).text, ::testing::HasSubstr("no server answers"));
        upstream->says({address("a.test", "1.1.1.1", 60)});
        (void)co_await ask(resolver);
        const auto later = log.take().lines;
        EXPECT_EQ(later.size(), 1u);
        EXPECT_THAT(later.at(0).text, ::testing::HasSubstr("answer again"));
    }());
}

TEST(Resolver, DroppedScopeEndsTheWait) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        upstream->delay = 1h;
        const TaskScope scope = test_scope();
        const auto resolver =
            std::make_shared<Resolver>(ResolverSettings{{.main = {upstream}}}, scope, nullptr);
        const auto outcome = co_await race(ask(resolver), [](Token token) -> Task<> {
            co_await sleep(1s);
            token.cancel();
            co_await sleep(1s);
        }(scope.token()));
        EXPECT_EQ(std::get<0>(outcome), "dns query was dropped");
    }());
}

TEST(Resolver, WaitsForIpv6OnlyAWhile) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto upstream = server();
        const auto slow = server();
        struct Case {
            const char *v4, *v6;
            Clock::duration delay;
            std::string found;
        };
        const Case cases[] = {
            {"1.1.1.1", "::1", 50ms, "1.1.1.1 ::1"},
            {"1.1.1.1", "::1", 150ms, "1.1.1.1"},
            {nullptr, "::1", 50ms, "::1"},
            {nullptr, nullptr, 0ms, "no IP found for a.test"},
        };
        for (const Case& c : cases) {
            struct TwoSpeeds final : Upstream {
                Case c;
                explicit TwoSpeeds(Case with) : c(with) {}
                Task<Result<Message>> exchange(Message query, Asker) override {
                    const bool is_v6 = query.questions[0].type == Type::Aaaa;
                    co_await sleep(is_v6 ? 10ms + c.delay : 10ms);
                    Message answer = respond(query, Code::NoError);
                    const char* ip = is_v6 ? c.v6 : c.v4;
                    if (ip) answer.answers.push_back(address("a.test", ip, 60));
                    co_return answer;
                }
                std::string name() const override { return ""; }
            };
            const auto resolver = std::make_shared<Resolver>(
                ResolverSettings{{.main = {std::make_shared<TwoSpeeds>(c)}}}, test_scope(),
                nullptr);
            std::string text;
            const auto found = co_await resolver->look_up("a.test", IpStrategy::Dual, {});
            if (!found) text = found.error().text();
            if (found)
                for (const auto* list : {&found->v4, &found->v6})
                    for (const IpAddress& ip : *list)
                        text += (text.empty() ? "" : " ") + ip.text();
            EXPECT_EQ(text, c.found);
            // What came too late is there the next time.
            co_await sleep(1s);
            if (c.v4 && c.v6)
                EXPECT_FALSE(
                    (co_await resolver->look_up("a.test", IpStrategy::Dual, {}))->v6.empty());
        }
    }());
}

TEST(Servers, FirstGoodAnswerWins) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto bad = server(), broken = server(), good = server(), ignorant = server();
        bad->says({}, Code::ServerFailure);
        broken->fails("broken");
        good->says({address("a.test", "1.1.1.1", 60)});
        good->delay = 1s;
        EXPECT_EQ(co_await ask(resolver_of({bad, broken, good})), "1.1.1.1");
        ignorant->says({}, Code::NameError);
        EXPECT_EQ(co_await ask(resolver_of({good, ignorant})), "nothing");
        EXPECT_EQ(co_await ask(resolver_of({bad})),
                  "all DNS requests failed, first error: server failure: SERVFAIL");
        EXPECT_EQ(co_await ask(resolver_of({})), "all DNS requests failed");
        bad->exclusive = true;
        EXPECT_EQ(co_await ask(resolver_of({good, bad})), "nothing");
    }());
}

TEST(Servers, MayKnowDifferentNames) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const auto first = server(), second = server();
        // The record says for how long that may be kept.
        first->says({{Name::parse("test").value(), Type::Txt, kInternet, 60, {}}}, Code::NameError);
        second->says({address("a.test", "10.0.0.1", 60)});
        second->delay = 1s;
        const auto resolver = std::make_shared<Resolver>(
            ResolverSettings{{.main = {first, second}, .know_different_names = true}}, test_scope(),
            nullptr);
        const auto finds_it = [&] { return resolver->look_up("a.test", IpStrategy::Ipv4, {}); };
        EXPECT_TRUE(co_await finds_it());
        resolver->clear();
        second->delay = 1h;
        const auto start = Clock::now();
        EXPECT_FALSE(co_await finds_it());
        EXPECT_EQ(Clock::now() - start, 5s);
        second->delay = {};
        EXPECT_TRUE(co_await finds_it());
        resolver->clear();
        for (const auto& upstream : {first, second})
            upstream->says({}, Code::Refused);
        EXPECT_EQ((co_await finds_it()).error().text(), "no IP found for a.test");
    }());
}

struct Bogus final : IpMatcher {
    bool matches(const IpAddress& ip) const override { return ip == IpAddress::parse("6.6.6.6"); }
};

TEST(Servers, FallbackAnswersInPlaceOfBogusAddresses) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        for (const bool late : {false, true}) {
            const auto main = server(), fallback = server();
            fallback->says({address("a.test", "2.2.2.2", 60)});
            ServerChoice choice{.main = {main}, .fallback = {fallback}};
            choice.fallback_addresses = {std::make_shared<Bogus>()};
            choice.asks_fallback_late = late;
            const auto resolver = std::make_shared<Resolver>(ResolverSettings{std::move(choice)},
                                                             test_scope(), nullptr);
            main->says({address("a.test", "1.1.1.1", 0)});
            EXPECT_EQ(co_await ask(resolver), "1.1.1.1");
            EXPECT_EQ(fallback->asked, late ? 0 : 1);
            main->says({address("a.test", "6.6.6.6", 0)});
            EXPECT_EQ(co_await ask(resolver), "2.2.2.2");
            resolver->clear();
            main->says({});
            EXPECT_EQ(co_await ask(resolver), "2.2.2.2");
            const int asked = fallback->asked;
            (void)co_await resolver->answer(query_for("a.test", Type::Txt), {});
            EXPECT_EQ(fallback->asked, asked);
        }
    }());
}

}  // namespace
}  // namespace torvale::dns
