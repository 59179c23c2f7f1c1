/*
 * Checks what decides when several entries or rules fit: the earliest host entry, a client
 * filter's exclusions before its inclusions, and for a URL the rules in the order they were
 * listed. Lists and rules are written as text and pass through the readers first, so a change in a
 * reader can fail these tests too. The last test bounds the time of a lookup among patterns that
 * backtrack almost without end.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/thread_time.h"
#include "mitm/match/client_filter.h"
#include "mitm/match/host_matcher.h"
#include "mitm/match/rule_index.h"
#include "mitm/rules/lines.h"

namespace torvale::mitm {
namespace {

using Verdict = HostMatcher::Verdict;
using Ports = HostMatcher::Ports;

TEST(HostMatcher, LetsTheEarliestEntryDecide) {
    struct Case {
        const char* list;
        const char* host;
        Verdict verdict;
        uint16_t port = 443;
        Ports ports = Ports::Usual;
    };
    const auto in = Verdict::Included, out = Verdict::Excluded, none = Verdict::None;
    // With -ads.a.com ahead of *.a.com the host is out, the other way round it is in. A star takes
    // in further dots, but a dot written after it must be there: *.a.com has x.y.a.com and not
    // a.com, while *a.com has both a.com and mya.com. A question mark needs a character of its
    // own. An exclusion with a port holds on that port alone, so -a.com:1 leaves 8443 to the next
    // entry.
    const Case cases[] = {
        {"-ads.a.com, *.a.com", "ads.a.com", out},
        {"-ads.a.com, *.a.com", "w.a.com", in},
        {"*.a.com, -ads.a.com", "ads.a.com", in},
        {"*.a.com", "x.y.a.com", in},
        {"*.a.com", "a.com", none},
        {"*a.com", "a.com", in},
        {"*a.com", "mya.com", in},
        {"api*.a.com, -api?.a.com", "api1.a.com", in},
        {"-api?.a.com, api*.a.com", "api1.a.com", out},
        {"a?c.a.com", "ac.a.com", none},
        {"a.*", "a.com", in},
        {"a.com", "A.Com.", in},
        {"*", ".", none},
        {"*, -a.com", "a.com", in},

        {"a.com", "a.com", none, 8443},
        {"a.com", "a.com", in, 8443, Ports::Any},
        {"a.com:8443", "a.com", in, 8443},
        {"a.com:8443", "a.com", none, 443, Ports::Any},
        {"a.com:0", "a.com", in, 9},
        {"-a.com, *:8443", "a.com", out, 8443},
        {"-a.com:1, *:8443", "a.com", in, 8443},
        {"-a.com:80, a.com", "a.com", out, 80},
        {"*.a.com:81, x.a.com", "x.a.com", in, 80},

        {"<ip-address>", "1.2.3.4", in},
        {"<ip-address>", "[::1]", in},
        {"<ip-address>", "a.com", none},
        {"<ipv4-address>", "::1", none},
        {"<ipv6-address>", "::1", in},
        {"<simple-hostname>", "printer", in},
        {"<simple-hostname>", "::1", none},
        {"<simple-hostname>", "a.com", none},
        {"-<ip-address>, *", "1.2.3.4", out},
    };
    for (const auto& [list, host, verdict, port, ports] : cases) {
        const HostMatcher matcher(read_host_list(list).patterns);
        EXPECT_EQ(matcher.judge(host, port, ports), verdict) << list << " for " << host;
        // Since includes() asks may_include() first, this also catches a port that is ruled out
        // though an entry includes it.
        EXPECT_EQ(matcher.includes(host, port, ports), verdict == in) << list << " for " << host;
    }
    EXPECT_FALSE(HostMatcher(read_host_list("-a.com").patterns).has_inclusions());
}

TEST(ClientFilter, ExcludesFirst) {
    const auto filter = [](std::string_view included, std::string_view excluded) {
        const auto ranges = [](std::string_view list) {
            IpRanges all;
            for (const ClientNetwork& client : read_client_list(list).networks)
                all.add(client.network);
            return IpRangeSet(std::move(all));
        };
        return ClientFilter{ranges(included), ranges(excluded)};
    };
    const auto home = *IpAddress::parse("10.0.0.1"), six = *IpAddress::parse("fd00::1");
    // Without inclusions every client not excluded is admitted. A single range limits the filter
    // to its own addresses, so the IPv6 client below is turned away.
    EXPECT_TRUE(filter("", "").admits(home));
    EXPECT_FALSE(filter("10.0.0.0/8", "10.0.0.1").admits(home));
    EXPECT_TRUE(filter("10.0.0.0/8", "").admits(home));
    EXPECT_FALSE(filter("10.0.0.0/8", "").admits(six));
}

template <class Rule>
ActiveRule<Rule> active(const Parsed<Rule>& rule) {
    return {*rule, {}};
}

TEST(RuleIndex, FindsTheRulesOfAUrl) {
    RuleLists lists;
    for (int i = 0; i < 1000; ++i)
        lists.url_rewrites.push_back(
            active(read_url_rewrite("^https://ads" + std::to_string(i) + "\\.com/ _ reject")));
    // Together with the loop's rule for i = 7 this makes two for ads7.com/x. The lookahead leaves
    // ads7.com/not to the loop's rule alone.
    lists.url_rewrites.push_back(active(read_url_rewrite("ads7\\.com/(?!not) _ reject-200")));
    lists.map_locals.push_back(active(read_mock("ads7 data-type=text data=x", Mock::Use::Answer)));
    for (const char* line : {"http-response ads7 script-path=a.js, tag=a",
                             "http-request ads7 script-path=b.js, tag=b"}) {
        ASSERT_TRUE(read_script(line)) << read_script(line).error().message;
        lists.scripts.push_back({active(read_script(line)), nullptr});
    }
    const RuleIndex index(std::move(lists));

    const MatchingRules request = index.find(Phase::Request, "https://ads7.com/x");
    ASSERT_EQ(request.url_rewrites.size(), 2);
    // The loop's rule was listed first, so its plain reject comes ahead of reject-200.
    EXPECT_EQ(request.url_rewrites[0]->action, UrlRewrite::Action::Reject);
    EXPECT_EQ(request.map_locals.size(), 1);
    ASSERT_EQ(request.scripts.size(), 1);
    EXPECT_EQ(request.scripts[0]->path, "b.js");
    EXPECT_EQ(index.find(Phase::Request, "https://ads7.com/not").url_rewrites.size(), 1);
    EXPECT_EQ(index.find(Phase::Response, "https://ads7.com/x").scripts.size(), 1);
    EXPECT_TRUE(index.has_exchange_rules());
    EXPECT_FALSE(RuleIndex().has_exchange_rules());
}

TEST(RuleIndex, TakesNoLongerHoweverManyPatternsWouldNeverEnd) {
    RuleLists lists;
    // The nested repeats can split the sixty letters in about 2^59 ways, and the final exclamation
    // mark makes each of them fail, so plain backtracking would not end in any useful time, even
    // for one pattern.
    for (int i = 0; i < 500; ++i)
        lists.url_rewrites.push_back(
            active(read_url_rewrite(fmt::format("(?=a)(a+)+[{}]$ _ reject", i))));
    const RuleIndex index(std::move(lists));
    // The thread's own time, so that a busy machine does not fail the test.
    const auto begun = thread_time();
    const auto found =
        index.find(Phase::Request, "https://a.example/" + std::string(60, 'a') + "!");
    EXPECT_TRUE(found.url_rewrites.empty());
    EXPECT_LT(thread_time() - begun, std::chrono::seconds(1));
}

}  // namespace
}  // namespace torvale::mitm
