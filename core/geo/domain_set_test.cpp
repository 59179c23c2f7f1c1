#include "geo/domain_set.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <random>

#include "base/text.h"
#include "base/thread_time.h"

namespace torvale {
namespace {

DomainSet make(const std::vector<std::string>& patterns) {
    DomainSetBuilder builder;
    for (const std::string& pattern : patterns)
        EXPECT_TRUE(builder.add(pattern)) << pattern;
    return std::move(builder).build();
}

std::vector<std::string_view> labels(std::string_view name) {
    std::vector<std::string_view> out;
    for (std::string_view label : Split(name, '.'))
        out.push_back(label);
    return out;
}

// What a pattern means, label by label.
bool plainly_matches(std::string_view pattern, std::string_view name) {
    bool below = pattern.starts_with('.') || pattern.starts_with("+.");
    bool itself = !pattern.starts_with('.');
    auto wanted = labels(pattern.substr(below ? pattern.find('.') + 1 : 0));
    auto given = labels(name);
    if (given.size() < wanted.size()) return false;
    if (given.size() == wanted.size() ? !itself : !below) return false;
    return std::equal(wanted.rbegin(), wanted.rend(), given.rbegin(),
                      [](std::string_view a, std::string_view b) { return a == "*" || a == b; });
}

TEST(DomainSet, MatchesWhatItsPatternsSay) {
    std::mt19937 random(7);
    auto label = [&] { return std::string(1 + random() % 2, "ab-"[random() % 3]); };
    auto name = [&](bool wildcards) {
        std::string out;
        for (size_t i = 0, n = 1 + random() % 4; i < n; i++)
            out += (i ? "." : "") + (wildcards && random() % 6 == 0 ? "*" : label());
        return out;
    };
    constexpr std::string_view kPrefixes[] = {"", "", ".", "+."};
    for (int round = 0; round < 300; round++) {
        std::vector<std::string> patterns;
        for (size_t i = 0, n = 1 + random() % 30; i < n; i++)
            patterns.push_back(std::string(kPrefixes[random() % 4]) + name(true));
        DomainSet set = make(patterns);
        ASSERT_EQ(DomainSet::from_trie(set.trie()).value().trie().labels, set.trie().labels);
        for (int i = 0; i < 100; i++) {
            std::string host = name(false);
            bool expected = std::ranges::any_of(
                patterns, [&](const std::string& p) { return plainly_matches(p, host); });
            ASSERT_EQ(set.matches(host), expected)
                << host << " in " << testing::PrintToString(patterns);
        }
    }
}

// Strangers write lists, too.
TEST(DomainSet, SearchesNoLongerWhereEachLabelCouldBeAnyOther) {
    constexpr int kLabels = 17;
    std::vector<std::string> patterns;
    for (uint32_t stars = 0; stars < 1 << kLabels; ++stars) {
        patterns.emplace_back("c");
        for (int i = 0; i < kLabels; ++i)
            patterns.back() += stars >> i & 1 ? ".*" : ".a";
    }
    const DomainSet set = make(patterns);
    const auto name = [](std::string first, int labels) {
        while (labels-- > 0)
            first += ".a";
        return first;
    };
    const auto cost = [&](int labels) {
        auto least = std::chrono::nanoseconds::max();
        for (int i = 0; i < 5; ++i) {
            const auto begun = thread_time();
            EXPECT_FALSE(set.matches(name("b", labels)));
            least = std::min(least, thread_time() - begun);
        }
        return least;
    };
    EXPECT_TRUE(set.matches(name("c", kLabels)));
    EXPECT_LT(cost(kLabels), 5 * cost(kLabels - 4));
}

TEST(DomainSet, TakesAnyScriptAsTheNetworkKnowsItAndAnyLength) {
    const std::string longest = std::string(200, 'a') + "." + std::string(54, 'b');
    DomainSet set = make({"+.ÄB.example", longest, "+." + longest, std::string(70'000, 'c')});
    EXPECT_TRUE(set.matches("a.xn--b-zfa.example"));
    EXPECT_FALSE(set.matches("b.example"));
    EXPECT_TRUE(set.matches(longest));
    EXPECT_FALSE(set.matches("a" + longest));
    EXPECT_FALSE(set.matches(std::string(70'000, 'c')));
    EXPECT_FALSE(set.matches(""));
    EXPECT_FALSE(DomainSet().matches("a"));
}

TEST(DomainSet, GivesItsPatternsBack) {
    using Patterns = std::vector<std::string>;
    const DomainSet set = make({"b.c", "+.ä.b", ".b.c", "*.x", ".a", "b-c"});
    EXPECT_EQ(set.patterns(100).value(), (Patterns{"*.x", "+.b.c", "+.xn--4ca.b", ".a", "b-c"}));
    EXPECT_FALSE(set.patterns(20));
    EXPECT_EQ(DomainSet().patterns(0).value(), Patterns());
}

TEST(DomainSet, RefusesBrokenTries) {
    const DomainSet::Trie good{.ends = {0b110}, .edges = {0b11100}, .labels = {'a', 'b'}};
    EXPECT_TRUE(DomainSet::from_trie(good).value().matches("b"));

    std::vector<DomainSet::Trie> bad(8, good);
    bad[0].labels = {'b', 'a'};
    bad[1].labels = {'a', 'a'};
    bad[2].ends = {0b010};     // a node that leads nowhere
    bad[3].ends = {0b1110};    // an end without a node
    bad[4].edges = {0b01100};  // an edge without a label
    bad[5].edges = {0b11001};  // closes the root before it has led anywhere
    bad[6].edges.push_back(0);
    bad[7].edges.clear();
    for (size_t i = 0; i < bad.size(); i++)
        EXPECT_FALSE(DomainSet::from_trie(bad[i])) << i;
}

}  // namespace
}  // namespace torvale
