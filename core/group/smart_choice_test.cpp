#include "group/smart_choice.h"

#include <gtest/gtest.h>

#include "async/runtime.h"
#include "base/thread_time.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

const std::string kUrl = "http://test/";

struct Fixture {
    std::vector<EntryPtr> members;
    uint64_t version = 0;
    SmartChoice choice;

    Fixture(std::initializer_list<std::pair<const char*, int>> delays, GroupConfig config = {})
        : choice(config) {
        for (const auto& [name, delay] : delays) {
            members.push_back(std::make_shared<Entry>());
            members.back()->name = name;
            if (delay) test(members.size() - 1, delay);
        }
    }
    void test(size_t member, int delay) {
        members[member]->health.record(kUrl, Health::Measured{std::chrono::milliseconds(delay)},
                                       false);
        ++version;
    }
    std::string pick(std::string_view host = {}, const std::string* pinned = nullptr) {
        const FlowKey flow{.host = host};
        return members[choice.choose({members, kUrl, pinned, &flow, version})]->name;
    }
    void fail(std::string_view member, std::initializer_list<const char*> destinations,
              SmartBook::Blame blame = SmartBook::Blame::Member) {
        const auto now = Clock::now();
        for (const char* destination : destinations)
            choice.book().failed({std::string(member), destination, now - 100ms, now, blame});
    }
    std::string order(std::vector<std::string> tried) {
        std::string text;
        for (const size_t i : choice.order_after({members, kUrl, nullptr, nullptr, version}, tried))
            text += members[i]->name;
        return text;
    }
};

void in_virtual_time(Task<> (*test)()) {
    Runtime(0, Loop::Time::Virtual).run(test());
}

TEST(SmartChoice, RanksByDelayAndStaysWithinTheTolerance) {
    in_virtual_time([]() -> Task<> {
        Fixture f({{"a", 120}, {"b", 100}}, {.tolerance = 50, .priorities = {{"^b", 0.5}}});
        EXPECT_EQ(f.pick(), "a");  // b counts as 200
        f.test(0, 340);            // the median is 230
        EXPECT_EQ(f.pick(), "a");
        f.test(0, 360);
        EXPECT_EQ(f.pick(), "b");
        const std::string a = "a";
        EXPECT_EQ(f.pick({}, &a), "a");
        co_return;
    });
}

TEST(SmartChoice, MembersThatFailOnSeveralDestinationsRest) {
    in_virtual_time([]() -> Task<> {
        Fixture f({{"a", 10}, {"b", 500}}, {.max_failed_times = 2});
        f.fail("a", {"x", "x", "x", "x"});
        EXPECT_EQ(f.pick(), "a");  // it is rather x that fails
        f.fail("a", {"y", "z"});
        EXPECT_EQ(f.pick(), "b");
        const std::string a = "a";
        EXPECT_EQ(f.pick({}, &a), "a");  // whoever chose it wants no other
        EXPECT_EQ(f.order({"b"}), "a");

        co_await sleep(31s);
        f.choice.forget();
        f.choice.book().succeeded("a");
        EXPECT_EQ(f.pick(), "a");
        f.fail("a", {"x", "y", "z"});  // again, so it rests longer
        co_await sleep(31s);
        EXPECT_EQ(f.pick(), "b");
    });
}

TEST(SmartChoice, RemembersWhichMemberReachesADestination) {
    in_virtual_time([]() -> Task<> {
        Fixture f({{"a", 10}, {"b", 20}, {"c", 30}});
        EXPECT_EQ(f.pick("www.site.com"), "a");
        f.fail("a", {"site.com"}, SmartBook::Blame::Destination);
        EXPECT_EQ(f.pick("api.site.com"), "b");
        EXPECT_EQ(f.pick("other.com"), "a");
        f.fail("b", {"site.com"}, SmartBook::Blame::Destination);
        EXPECT_EQ(f.pick("site.com"), "c");
        EXPECT_EQ(f.pick("long.com"), "a");
        f.test(1, 1);
        f.test(1, 1);
        for (int i = 0; i < 5; ++i) {
            EXPECT_EQ(f.pick("long.com"), "a");
            EXPECT_EQ(f.pick("site.com"), "c");
            co_await sleep(13min);  // which makes no record last longer
        }
        EXPECT_EQ(f.pick("long.com"), "b");
        EXPECT_EQ(f.pick("site.com"), "b");
    });
}

TEST(SmartChoice, KeepsNoSiteWhereItWentBeforeDelaysWereKnown) {
    in_virtual_time([]() -> Task<> {
        Fixture f({{"a", 0}, {"b", 0}});
        EXPECT_EQ(f.pick("site.com"), "a");
        f.test(0, 500);
        f.test(1, 20);
        EXPECT_EQ(f.pick("site.com"), "b");
        co_return;
    });
}

TEST(SmartChoice, LeavesMembersThatHaveFailedWithoutKnowingDelays) {
    in_virtual_time([]() -> Task<> {
        Fixture f({{"a", 0}, {"b", 0}, {"c", 0}});
        std::string picked;
        for (int i = 0; i < 4; ++i) {
            const std::string member = f.pick("site.com");
            f.fail(member, {"site.com"}, SmartBook::Blame::Destination);
            picked += member;
        }
        EXPECT_EQ(picked, "abca");
        EXPECT_EQ(f.pick("other.com"), "a");
        co_return;
    });
}

TEST(SmartChoice, LeavesSilentMembersWithoutKnowingDelays) {
    in_virtual_time([]() -> Task<> {
        Fixture f({{"a", 0}, {"b", 0}, {"c", 0}, {"d", 0}});
        const auto try_in_vain = [&f](std::initializer_list<const char*> sites) {
            std::string tried;
            for (const char* site : sites) {
                const auto now = Clock::now();
                tried += f.pick(site);
                f.choice.book().failed({tried.substr(tried.size() - 1), site, now - 5s, now,
                                        SmartBook::Blame::MemberOrNetwork});
            }
            return tried;
        };
        EXPECT_EQ(try_in_vain({"x", "x", "x", "y"}), "aaaa");
        EXPECT_EQ(f.pick("z"), "b");
        f.choice.book().answered("b", "z", 10ms);
        EXPECT_EQ(f.pick("x"), "b");

        // Without a network.
        EXPECT_EQ(try_in_vain({"s", "t", "u", "v", "w", "x", "y", "z"}), "bbcbcbdb");
        co_return;
    });
}

// As for a subscription of which no node works any more.
std::chrono::nanoseconds time_to_choose_among(int64_t members) {
    Fixture f({});
    for (int64_t i = 0; i < members; ++i) {
        f.members.push_back(std::make_shared<Entry>());
        f.members.back()->name = std::to_string(i);
        f.fail(f.members.back()->name, {"site.com"}, SmartBook::Blame::Destination);
    }
    const auto begun = thread_time();
    for (int i = 0; i < 10; ++i) {
        f.pick("site.com");
        f.order({});
    }
    return thread_time() - begun;
}

TEST(SmartChoice, TakesNoLongerForEachMemberWhenThereAreMany) {
    const auto time_for_each = [](int64_t members) {
        std::chrono::nanoseconds least = 1h;  // others disturb some runs
        for (int i = 0; i < 3; ++i)
            least = std::min(least, time_to_choose_among(members) / members);
        return least;
    };
    EXPECT_LT(time_for_each(10'000), 8 * time_for_each(500));
}

TEST(SmartChoice, TriesThePatternsOfPrioritiesOnceForEachName) {
    Fixture f({}, {.priorities = {{"(?=a)(a+)+$", 2}}});
    for (int i = 0; i < 5000; ++i) {
        f.members.push_back(std::make_shared<Entry>());
        f.members.back()->name = std::string(40, 'a') + std::to_string(i);
    }
    const auto time_to_pick = [&f] {
        f.test(0, 10);
        const auto begun = thread_time();
        f.pick();
        return thread_time() - begun;
    };
    const auto first = time_to_pick();
    EXPECT_LT(2 * time_to_pick(), first);
}

TEST(SmartChoice, GivesThePatternsOfPrioritiesOneSecondTogether) {
    GroupConfig config;
    for (int i = 0; i < 4000; ++i)
        config.priorities.emplace_back("x" + std::to_string(i), 2);
    Fixture f({}, std::move(config));
    for (int i = 0; i < 20'000; ++i) {
        f.members.push_back(std::make_shared<Entry>());
        f.members.back()->name = "node" + std::to_string(i);
    }
    const auto begun = thread_time();
    f.pick();
    EXPECT_LT(thread_time() - begun, 3s);  // the limit starts to count once a second has passed
}

TEST(SmartBook, LearnsNothingWhileNobodyAnswers) {
    in_virtual_time([]() -> Task<> {
        for (const bool network_works : {false, true}) {
            Fixture f({{"a", 10}, {"b", 500}});
            SmartBook& book = f.choice.book();
            int tests = 0;
            book.test_failed_ones_by([&] { ++tests; });
            const auto fail = [&] {
                const auto now = Clock::now();
                for (const char* destination : {"x", "y", "z"})
                    book.failed(
                        {"a", destination, now - 5s, now, SmartBook::Blame::MemberOrNetwork});
            };
            for (int second = 0; second < 30; ++second) {
                fail();
                if (network_works) book.answered("b", "w", 10ms);
                co_await sleep(1s);
            }
            EXPECT_EQ(tests, 1);
            EXPECT_EQ(book.take_suspects(), std::set<std::string>{"a"});
            book.answered("b", "w", 10ms);
            co_await sleep(1s);
            fail();  // which began before the network was back
            EXPECT_EQ(f.pick(), network_works ? "b" : "a");
            EXPECT_EQ(f.pick("x"), network_works ? "b" : "a");
        }
    });
}

TEST(SmartChoice, KeepsNoSiteWithAMemberThatHasFailedItsTest) {
    in_virtual_time([]() -> Task<> {
        Fixture f({{"a", 10}, {"b", 500}});
        EXPECT_EQ(f.pick("site.com"), "a");
        f.choice.book().failed("a");
        EXPECT_EQ(f.pick("site.com"), "b");
        co_return;
    });
}

TEST(SmartBook, ExpectsDialsToTakeAsLongAsBefore) {
    in_virtual_time([]() -> Task<> {
        SmartBook book({});
        EXPECT_FALSE(book.patience("a"));
        book.connected("a", 100ms);
        EXPECT_EQ(book.patience("a"), 300ms);
        book.connected("a", 200ms);
        EXPECT_EQ(book.patience("a"), 362'500us);  // 112.5 + 4 * 62.5
        book.connected("b", 1ms);
        EXPECT_EQ(book.patience("b"), 200ms);
        co_return;
    });
}

}  // namespace
}  // namespace torvale
