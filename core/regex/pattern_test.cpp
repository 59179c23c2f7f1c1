#include "regex/pattern.h"

#include <gtest/gtest.h>

#include <chrono>

#include "base/byte_budget.h"
#include "base/thread_time.h"
#include "regex/name_filter.h"
#include "regex/pattern_index.h"
#include "regex/pattern_set.h"

namespace torvale {
namespace {

TEST(Pattern, SpeaksTheDialectOfSettings) {
    struct Case {
        const char* pattern;
        const char* found;
        const char* not_found;
        Letters letters = Letters::Exact;
    };
    const Case cases[] = {
        {"HK|SG", "a HK 1", "hk"},
        {"^ads?\\d+\\.", "AD12.example.com", "bad1.example.com", Letters::AnyCase},
        {"^(?!.*IPLC).*HK", "HK 01", "HK IPLC"},
        {"(?<=x)a", "XA", "ba", Letters::AnyCase},
        {"(a|b)\\1", "bb", "ab"},
        {"b$", "ab", "b\n"},
        {"\\cJ", "\n", "J"},

        // Classes without some of their members.
        {"^[a-z-[aeiou]]+$", "xyz", "xaz"},
        {"^[a-z--[aeiou]]+$", "xyz", "xaz"},
        {"^[^a-z-[0-9]]$", "A", "5"},
        {"^[a-z-[b-y-[m]]]+$", "amz", "n"},
        {"^[[:alpha:]-[a]]$", "b", "a"},
        {"^[a-z-[aeiou]]$", "X", "E", Letters::AnyCase},
        {"^[-[]$", "[", "a"},         // no difference: the dash comes first
        {"^[+\\-[]$", "-", "Z"},      // nor this: it is escaped
        {"^[!-[]$", "A", "]"},        // a range up to the bracket
        {"^\\[a-[b]$", "[a-b", "c"},  // outside a class

        // Letters, digits and words of every script.
        {"^\\w+$", "\u9999\u6e2f", "\u9999 \u6e2f"},
        {"\\bHK", "\u9999 HK", "\u9999HK"},
        {"^\\S+$", "a", "a\u3000b"},
        {"^.$", "\u9999", "\u9999\u6e2f"},

        // Characters by number, and hyphens that make no range.
        {"^[\\u4e00-\\u9fa5]+$", "\u9999\u6e2f", "HK"},
        {"^(?!x)\\U0001F1ED", "\U0001F1ED\U0001F1F0", "\\U0001F1ED"},
        {"\\\\u9999", "\\u9999", "\u9999"},
        {"^[\\w-.]+$", "h-k.1", "h+k"},
        {"^[^\\pL-\\d]+$", "+", "-"},
        {"^[]\\p{Han}-+][\\s-]$", "+-", ",-"},
        {"^[\\w-[a-c]]+$", "d", "-"},
        {"^[[:digit:]-.]$", "-", "/"},
        {"^[\\v-\\r]$", "\f", "-"},  // a range
    };
    for (const Case& c : cases) {
        const auto pattern = Pattern::compile(c.pattern, c.letters);
        ASSERT_TRUE(pattern) << c.pattern << ": " << pattern.error().text();
        EXPECT_TRUE(pattern->matches(c.found)) << c.pattern;
        EXPECT_FALSE(pattern->matches(c.not_found)) << c.pattern;
    }
    EXPECT_TRUE(Pattern::compile("")->matches({}));
    EXPECT_TRUE(Pattern::compile("(?!a)")->matches({}));
    EXPECT_TRUE(
        Pattern::compile("(?!x)b")->matches("\xff\xfe"
                                            "b"));  // not UTF-8
}

TEST(PatternIndex, RulesOutPatternsByTheirFixedParts) {
    struct Case {
        const char* pattern;
        const char* found;
        const char* ruled_out;  // null: it is a candidate for every text
    };
    const Case cases[] = {
        {"^https?://api\\.a\\.com/list", "https://api.a.com/list?x", "https://api.b.com/list"},
        {"/(video|live)/ad", "HTTP://x/live/ad", "http://x/audio/ad"},
        {"(?i)/Token=", "/tOKEN=1", "/taken=1"},
        {"token=(?=\\d)", "token=1", "taken=1"},
        {"^(?!.*[)]/skip).*/play/", "/x/play/", "/x/pause/"},
        {"(/first/)(?=x){3}/other/", "/first//other/x", "/first/"},
        {"(?>/once/)\\w", "/once/a", "/twice/a"},
        {"/(\\w+)/\\1/again", "/a/a/again", "/a/a/other"},
        {"[a-z--[aeiou]]/path", "x/path", "x/pat"},
        {"(?<=token=)\\w+", "token=1", nullptr},
        {"\\Q(?=\\E(?=x)", "(?=x", nullptr},
        {"^.", "a", nullptr},
    };
    std::vector<std::string_view> patterns;
    for (const Case& c : cases)
        patterns.push_back(c.pattern);
    const PatternIndex index(patterns);
    for (size_t i = 0; i < std::size(cases); ++i) {
        const auto [pattern, found, ruled_out] = cases[i];
        const auto has = [&](const char* text) {
            return std::ranges::binary_search(index.find_candidates(text), i);
        };
        EXPECT_TRUE(has(found)) << pattern;
        EXPECT_EQ(has(ruled_out ? ruled_out : "-"), !ruled_out) << pattern;
        EXPECT_TRUE(has("\u00e9")) << pattern;
    }
    EXPECT_TRUE(PatternIndex().find_candidates("a").empty());
}

TEST(PatternSet, FindsTheFirstThatMatches) {
    // Among them some that one search for all can't look for.
    std::vector<std::string> texts;
    std::vector<PatternSet::Member> members;
    for (int i = 0; i < 200; ++i)
        texts.push_back(i % 70 == 9 ? "^(?!x)a" + std::to_string(i) + "$"
                                    : "^a" + std::to_string(i % 150) + "\\b");
    for (const std::string& text : texts)
        members.push_back({text, Pattern::compile(text, Letters::AnyCase).value()});
    const PatternSet set(members, Letters::AnyCase);
    for (std::string_view text : {"a5", "A70", "a9", "a79", "a149", "a150", "a5\u00e4", ""})
        for (size_t start : {0, 5, 6, 64, 80, 155, 199, 200}) {
            size_t expected = start;
            while (expected < members.size() && !members[expected].pattern.matches(text))
                ++expected;
            if (expected == members.size()) expected = PatternSet::kNone;
            EXPECT_EQ(set.find(text, start), expected) << text << " from " << start;
        }
    EXPECT_EQ(PatternSet().find("a"), PatternSet::kNone);
}

TEST(Pattern, SaysWhatIsWrong) {
    EXPECT_EQ(Pattern::compile("(").error().text(), "missing closing parenthesis");
    EXPECT_EQ(compile_profile_pattern("(").error().text(),
              "error parsing regexp: missing closing parenthesis");
    for (const char* wrong : {"[a", "[a-[b", "*", "a\\", "\xff", "(?<n>a)\\k<m>"})
        EXPECT_FALSE(Pattern::compile(wrong)) << wrong;
}

TEST(Pattern, ReplacesMatches) {
    struct Case {
        const char* pattern;
        const char* text;
        const char* replacement;
        const char* result;
    };
    const Case cases[] = {
        {"^(\\w+)-(\\d+)$", "HK-01", "${2}-$1", "01-HK"},
        {"(?<a>b)(c)?", "abd", "[$&|$`|$'|$_|${a}|$2|$+|$$]", "a[b|a|d|abd|b||$+|$]d"},
        {"b", "abc", "$1 ${x} $10 $ ${", "a$1 ${x} $10 $ ${c"},
        {"(b)", "abc", "$10", "ab0c"},
        {"x*", "baxc", "-", "-b-a-c-"},
        {".*", "abc", "x", "x"},
        {"(?=.)", "\u9999\u6e2f", "|", "|\u9999|\u6e2f"},
        {"\\bb", "ab b", "x", "ab x"},
        {"^a", "aaa", "", "aa"},
        {"y", "abc", "x", "abc"},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Pattern::compile(c.pattern)->replace(c.text, c.replacement, 1000), c.result)
            << c.pattern;

    const Pattern a = *Pattern::compile("a");
    EXPECT_EQ(a.replace("aa", "b", 10, Pattern::Which::First), "ba");
    EXPECT_EQ(Pattern::compile("(b)(c)")->replace("bc", "$+", 10, Pattern::Which::All,
                                                  Pattern::Words::WithLastGroup),
              "c");
    EXPECT_EQ(a.replace("aaaa", "$_", 16), std::string(16, 'a'));
    EXPECT_TRUE(a.replace("aaaa", "$_", 15).error().find<BudgetExceeded>());
}

TEST(Pattern, StopsWhatWouldNeverEnd) {
    const std::string letters(150, 'a');
    const auto start = std::chrono::steady_clock::now();
    for (const char* hostile :
         {"(?!x)(a+)+$b", "(?=(.*)(.*)(.*)(.*)\\d)x?", "(?!x)(.*)(.*)(.*)\\d\\1"}) {
        const auto pattern = Pattern::compile(hostile);
        ASSERT_TRUE(pattern) << hostile;
        for (int i = 0; i < 1000; ++i)  // as for the nodes of a subscription
            ASSERT_FALSE(pattern->matches(letters));
    }
    const Pattern slow = *Pattern::compile("(?=.*.*.*y)");  // just short enough, time after time
    NameFilter filter(std::span(&slow, 1));
    for (int i = 0; i < 10'000; ++i)
        ASSERT_FALSE(filter.matches(letters.substr(0, 60)));
    EXPECT_FALSE(Pattern::compile("(?!x)((a{1000}){1000}){1000}"));
    std::string nested;
    for (int i = 0; i < 20000; ++i)
        nested += "[a-";
    EXPECT_FALSE(Pattern::compile(nested));

    // Whose matches would each take a look at the whole text.
    std::string long_text;
    for (int i = 0; i < 20000; ++i)
        long_text += "\u9999\u6e2f, with a few letters more, a1 ";
    EXPECT_TRUE(Pattern::compile("a\\d")->replace(long_text, "b", 10 << 20));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
}

TEST(Pattern, TakesLittleForShortTexts) {
    const auto start = thread_time();
    std::vector<std::string> texts;
    for (int i = 0; i < 60; ++i)
        texts.push_back("(?!y)(\\w{50}|\\pL{60}){9}" + std::to_string(i));
    for (const std::string& text : texts)
        EXPECT_TRUE(
            Pattern::compile(text.substr(5))->matches(std::string(450, 'x') + text.substr(24)));
    PatternIndex(std::vector<std::string_view>(texts.begin(), texts.end()));
    std::string kinds = "a-[";
    for (int i = 0; i < 75'000; ++i)
        kinds += "[:";
    EXPECT_FALSE(Pattern::compile(kinds));
    EXPECT_LT(thread_time() - start, std::chrono::seconds(8));

    std::string names = "a{1}", name;
    for (uint64_t i = 0; i < 5000; ++i) {
        name = std::to_string(i * 0x9e3779b97f4a7c15);  // none begins like another
        names += "|" + name;
    }
    const auto long_list = Pattern::compile(names);
    ASSERT_TRUE(long_list) << long_list.error().text();
    EXPECT_TRUE(long_list->matches(name));
}

}  // namespace
}  // namespace torvale
