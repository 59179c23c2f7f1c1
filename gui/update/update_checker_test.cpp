/*
 * Tests version parsing, the link check and the course of prompts over several answers from the
 * service. The last runs in virtual time with a fetch that returns whatever the test has put into
 * a local variable, so a new release is an assignment and six hours pass without waiting. Its
 * steps build on each other: each expectation depends on what the checker and the preferences
 * remember from the calls before.
 */
#include "update/update_checker.h"

#include <gmock/gmock.h>

#include "async/runtime.h"
#include "json/json.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

TEST(Version, IsUpToThreeNumbers) {
    // Compared as text, "1.2.10" would come before "1.2.9".
    EXPECT_GT(parse_version("1.2.10"), parse_version("1.2.9"));
    EXPECT_EQ(parse_version("1.2"), parse_version("1.2.0"));
    EXPECT_EQ(parse_version(" 1.2.3+45 "), parse_version("1.2.3"));
    // The last has ten digits: it would fit 32 bits, but is over the limit of nine.
    for (std::string_view wrong : {"v1.2.3", "1.2.3-beta", "1.2.3.4", "1..2", "", "1234567890.0.0"})
        EXPECT_FALSE(parse_version(wrong)) << wrong;
}

TEST(Download, LeadsToTheServiceOnly) {
    for (std::string_view good : {"https://quillmont.example/x", "https://a.b.quillmont.example",
                                  "HTTPS://QUILLMONT.example:443/"})
        EXPECT_TRUE(is_trusted_download(good)) << good;
    // Each breaks one rule: scheme, port, user information, a domain that only ends alike, the
    // name in the path, a backslash, a fragment, a space.
    for (std::string_view bad :
         {"", "http://quillmont.example/", "https://quillmont.example:8443/",
          "https://me@quillmont.example/", "https://evilquillmont.example/",
          "https://evil.example/quillmont.example", "https://evil.example\\.quillmont.example/",
          "https://evil.example#.quillmont.example", "https://quillmont.example/ x"})
        EXPECT_FALSE(is_trusted_download(bad)) << bad;
}

TEST(UpdateChecker, AsksAboutEachVersionUntilThereIsAnAnswer) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const testing::TemporaryFolder folder;
        const auto preferences = PreferencesFile::open(Home::open(folder.path).value()).value();
        int fetched = 0;
        Result<json::Value> site = fail(ErrorKind::Other);
        auto offer = [&](const char* latest, const char* minimum) {
            site = json::read<json::Value>(fmt::format(
                R"({{"client": {{"linux": {{"latest_version": "{}", "min_version": "{}"}}}}}})",
                latest, minimum));
        };
        UpdateChecker checker("1.0.0", preferences.get(), [&] {
            ++fetched;
            return Task<Result<json::Value>>(site);
        });
        // A failure leaves no time behind, so the first check() below fetches again and the second
        // finds a fresh answer: two fetches in all.
        EXPECT_FALSE(co_await checker.check_now());
        offer("2.0.0", "1.0.0");
        co_await checker.check();
        co_await checker.check();
        EXPECT_EQ(fetched, 2);
        EXPECT_EQ(checker.prompt(), UpdateLevel::Available);
        EXPECT_EQ(checker.prompt(), UpdateLevel::None);
        checker.forget_silence();
        EXPECT_EQ(checker.prompt(), UpdateLevel::Available);
        checker.answer_prompt();
        // Clears only what was asked; the answer still silences 2.0.0.
        checker.forget_silence();
        EXPECT_EQ(checker.prompt(), UpdateLevel::None);
        checker.later();
        EXPECT_EQ(preferences->current->dismissed_update, "2.0.0");
        EXPECT_EQ(checker.prompt(true), UpdateLevel::Available);

        offer("2.0.1", "1.1.0");
        // check() skips only while the answer is younger than six hours, so at exactly six it
        // fetches.
        co_await sleep(6h);
        co_await checker.check();
        // Even an answered version is prompted for, since 1.0.0 is now below the minimum 1.1.0.
        checker.answer_prompt();
        EXPECT_EQ(checker.prompt(), UpdateLevel::Required);
    }());
}

}  // namespace
}  // namespace torvale
