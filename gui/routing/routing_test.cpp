/*
 * Checks how rule lines, typed entries, whole profiles and rule sets are read, and which addresses
 * a download may ask. Most tests loop over a table of cases and print the input of a case that
 * fails. The readers are called directly and their results compared as text. The download test
 * instead puts lambdas in place of name lookup and fetching, records each request in a string, and
 * runs the coroutine on a Runtime with virtual time.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "async/runtime.h"
#include "routing/download.h"
#include "routing/rule.h"
#include "routing/subscription.h"

namespace torvale {
namespace {

using ::testing::ElementsAre;

// Rules are compared as written lines, so a mismatch in type, value, action or order shows up as
// readable text.
std::vector<std::string> lines_of(const std::vector<RouteRule>& rules) {
    std::vector<std::string> lines;
    for (const RouteRule& rule : rules)
        lines.push_back(rule.line("PROXY"));
    return lines;
}

TEST(RouteRule, ReadsLinesStrictly) {
    for (const char* good :
         {"IP-CIDR,10.0.0.1/8,DIRECT,no-resolve", "IP-CIDR6,fc00::/7,REJECT,no-resolve",
          "DOMAIN,*.example.com,PROXY", "RULE-SET,cn_1,DIRECT", "MATCH,REJECT"}) {
        const auto rule = RouteRule::parse(good);
        // Stops the test here on failure, since the next line dereferences the rule.
        ASSERT_TRUE(rule) << good;
        EXPECT_EQ(rule->line("PROXY"), good);
    }
    // Spaces around the parts are dropped, and so is "no-resolve" on a rule that isn't about
    // networks. The action PROXY is written as the name given to `line`, here "x".
    EXPECT_EQ(RouteRule::parse(" DOMAIN , a.b ,PROXY,no-resolve")->line("x"), "DOMAIN,a.b,x");
    // Each line breaks a rule of the strict form: a network without "no-resolve", a type or action
    // in the wrong case, a value for MATCH, an IPv4 network under IP-CIDR6, a prefix above 32, two
    // dots in a row, a space in a name, an unlisted type, or a fourth part other than
    // "no-resolve".
    for (const char* bad :
         {"", "IP-CIDR,10.0.0.0/8,DIRECT", "domain,a.b,PROXY", "MATCH,Proxy", "MATCH,,PROXY",
          "IP-CIDR6,10.0.0.0/8,DIRECT,no-resolve", "IP-CIDR,10.0.0.0/33,DIRECT,no-resolve",
          "DOMAIN,a..b,PROXY", "DOMAIN,a b,PROXY", "GEOIP,CN,DIRECT", "DOMAIN,a.b,PROXY,x"})
        EXPECT_FALSE(RouteRule::parse(bad)) << bad;
}

TEST(RouteRule, UnderstandsWhatPeopleType) {
    struct Case {
        std::string entry;
        std::string line;
    };
    // An empty `line` means that no rule may result: "localhost" has no dot, "keyword:" leaves an
    // empty value, "a.b/c" has a slash but is no network, and a comma can't be part of a site
    // name.
    for (const Case& c :
         std::initializer_list<Case>{{" Example.COM ", "DOMAIN-SUFFIX,example.com,DIRECT"},
                                     {"*.example.com", "DOMAIN-SUFFIX,example.com,DIRECT"},
                                     {".example.com", "DOMAIN-SUFFIX,example.com,DIRECT"},
                                     {"1.2.3.4", "IP-CIDR,1.2.3.4/32,DIRECT,no-resolve"},
                                     {"::1", "IP-CIDR6,::1/128,DIRECT,no-resolve"},
                                     {"10.0.0.0/8", "IP-CIDR,10.0.0.0/8,DIRECT,no-resolve"},
                                     {"Keyword: Foo", "DOMAIN-KEYWORD,Foo,DIRECT"},
                                     {"localhost", ""},
                                     {"keyword:", ""},
                                     {"a.b/c", ""},
                                     {"a.b,PROXY", ""}}) {
        const auto rule = RouteRule::of_entry(c.entry, RouteAction::Direct);
        EXPECT_EQ(rule ? rule->line("PROXY") : "", c.line) << c.entry;
    }
}

TEST(Subscription, TakesWhatIsAboutRouting) {
    // Six things are skipped: the providers Local (not http) and Plain (not https), and the rules
    // with GEOIP, with "foo" as fourth part, with the skipped set Local, and the one after MATCH.
    const auto read = Subscription::read(R"(
port: 1
proxies: [{name: x}]
rule-providers:
  Local: {type: file, path: x}
  Plain: {type: http, url: "http://a.b/x"}
  Unused: {type: http, url: "https://a.b/unused"}
  Ads: {type: http, url: "https://a.b/ads", behavior: domain, format: text}
rules:
  - GEOIP,CN,DIRECT
  - domain-suffix,Example.COM,DIRECT,no-resolve
  - DOMAIN-SUFFIX,example.org,DIRECT,foo
  - IP-CIDR,1.0.0.0/8,Some Group
  - RULE-SET,Ads,REJECT-DROP
  - RULE-SET,Local,DIRECT
  - MATCH,Some Group
  - DOMAIN,late.example,DIRECT
)");
    ASSERT_TRUE(read) << read.error().text();
    // Unused was read first and took the name sub0, so Ads is sub1 and keeps that name after
    // Unused is dropped. The network gains "no-resolve" although the profile doesn't say it, and
    // "Some Group" becomes PROXY.
    EXPECT_THAT(lines_of(read->rules), ElementsAre("DOMAIN-SUFFIX,example.com,DIRECT",
                                                   "IP-CIDR,1.0.0.0/8,PROXY,no-resolve",
                                                   "RULE-SET,sub1,REJECT", "MATCH,PROXY"));
    // Unused isn't among these: a source that no rule names is removed without being counted.
    EXPECT_EQ(read->skipped, 6);
    ASSERT_EQ(read->sources.size(), 1);
    EXPECT_EQ(read->sources[0].url, "https://a.b/ads");
    // None of these holds even one rule line, which is an error and not an empty result.
    for (const char* bad : {"", "[", "- a", "rules: []", "rules: 3", "proxies: []"})
        EXPECT_FALSE(Subscription::read(bad)) << bad;
    // One line that can't be used is still a line, so reading succeeds and leaves just the closing
    // rule that is added by default.
    EXPECT_THAT(lines_of(Subscription::read("rules: ['GEOIP,CN,DIRECT']")->rules),
                ElementsAre("MATCH,PROXY"));
}

TEST(ConvertedRuleSet, KeepsWhatTheCoreReads) {
    using enum RuleSetBehavior;
    using Format = Subscription::SetFormat;
    // "-" as content stands for a failed read, for which `skipped` is compared as 0.
    struct Case {
        std::string file;
        RuleSetBehavior behavior;
        Format format;
        std::string content;
        int64_t skipped = 0;
    };
    // In the first case the byte order mark, the comment and the carriage returns vanish
    // uncounted, while "a*.b" is skipped for its star inside the name. Classical entries get their
    // type in upper case and networks "no-resolve", but the value "A.b" stays as it is. An Ors
    // file passes through whole if its first bytes fit.
    for (const Case& c : std::initializer_list<Case>{
             {"\xEF\xBB\xBF# x\r\n *.Example.com \r\n+.a.b\na*.b\n", Domain, Format::Text,
              "*.example.com\n+.a.b\n", 1},
             {"payload: [1.0.0.0/8, 'fc00::/7', 5, x]", IpCidr, Format::Yaml,
              "1.0.0.0/8\nfc00::/7\n", 2},
             {"payload:\n- ip-cidr,1.0.0.0/8\n- DOMAIN,A.b\n- MATCH\n", Classical, Format::Yaml,
              "IP-CIDR,1.0.0.0/8,no-resolve\nDOMAIN,A.b\n", 1},
             {"\x28\xB5\x2F\xFD...", Domain, Format::Ors, "\x28\xB5\x2F\xFD..."},
             {"text", Domain, Format::Ors, "-"},
             {"# nothing", Domain, Format::Text, "-"},
             {"payload: 1", Domain, Format::Yaml, "-"}}) {
        const auto set = ConvertedRuleSet::read(c.file, c.behavior, c.format);
        EXPECT_EQ(set ? set->content : "-", c.content) << c.file;
        EXPECT_EQ(set ? set->skipped : 0, c.skipped) << c.file;
    }
}

TEST(PublicDownload, NeverAsksTheUsersOwnNetwork) {
    struct Case {
        std::string link;
        std::string outcome;  // what was asked, and what came of it
    };
    const std::map<std::string, std::vector<const char*>> names = {
        {"public.example", {"192.0.2.7", "192.0.2.8"}},
        {"mixed.example", {"192.0.2.7", "10.1.1.1"}},
        {"carrier.example", {"100.64.0.1"}},
        {"nat64.example", {"64:ff9b::a00:1"}},
        {"self.example", {"::ffff:127.0.0.1"}},
    };
    // Location by requested path. "//mixed.example/" keeps the scheme of the page it came from,
    // and "/file" also keeps the host.
    const std::map<std::string, std::string> redirects = {
        {"/plain", "http://public.example/"},
        {"/home", "https://192.168.1.1/"},
        {"/hidden", "//mixed.example/"},
        {"/loop", "/loop"},
        {"/once", "/file"},
    };
    for (const Case& c : std::initializer_list<Case>{
             {"https://public.example/file", "/file@192.0.2.7 /file@192.0.2.8 content"},
             {"https://public.example/once",
              "/once@192.0.2.7 /once@192.0.2.8 /file@192.0.2.7 /file@192.0.2.8 content"},
             {"http://public.example/file", "scheme"},
             {"https://me@public.example/file", "scheme"},
             {"file:///etc/passwd", "scheme"},
             {"https://mixed.example/", "private_address"},
             {"https://carrier.example/", "private_address"},
             {"https://nat64.example/", "private_address"},
             {"https://self.example/", "private_address"},
             {"https://[::1]/", "private_address"},
             {"https://0x7f000001/", "private_address"},
             {"https://public.example/plain", "/plain@192.0.2.7 /plain@192.0.2.8 scheme"},
             {"https://public.example/home", "/home@192.0.2.7 /home@192.0.2.8 private_address"},
             {"https://public.example/hidden",
              "/hidden@192.0.2.7 /hidden@192.0.2.8 private_address"},
             {"https://public.example/loop",
              "/loop@192.0.2.7 /loop@192.0.2.8 /loop@192.0.2.7 /loop@192.0.2.8 "
              "/loop@192.0.2.7 /loop@192.0.2.8 /loop@192.0.2.7 /loop@192.0.2.8 "
              "too_many_redirects"}}) {
        std::string outcome;
        const PublicDownload download{
            .resolve = [&](const std::string& host) -> Task<Result<std::vector<IpAddress>>> {
                // A name that isn't in the table resolves to an empty list, not to an error.
                std::vector<IpAddress> addresses;
                if (const auto found = names.find(host); found != names.end())
                    for (const char* address : found->second)
                        addresses.push_back(*IpAddress::parse(address));
                return Result<std::vector<IpAddress>>(addresses);
            },
            .fetch = [&](const WebRequest& request) -> Task<Result<WebReply>> {
                const std::string path = request.url.substr(request.url.find('/', 8));
                outcome += path + "@" + request.address->text() + " ";
                if (request.address->text() == "192.0.2.7")  // it doesn't answer
                    return Result<WebReply>(
                        fail({ErrorKind::NotConnected, std::make_shared<NotSent>("off")}));
                WebReply reply{.status = 200, .body = "content"};
                if (const auto next = redirects.find(path); next != redirects.end()) {
                    reply.status = 302;
                    reply.headers.add("Location", next->second);
                }
                return Result<WebReply>(reply);
            }};
        // The lambda captures nothing and takes pointers, because a coroutine keeps its parameters
        // in its own frame, while captures would stay in the temporary lambda object.
        Runtime(0, Loop::Time::Virtual)
            .run([](const PublicDownload* download, const Case* c, std::string* outcome) -> Task<> {
                const auto content = co_await download->get(c->link);
                *outcome += content ? *content : content.error().text();
            }(&download, &c, &outcome));
        EXPECT_EQ(outcome, c.outcome) << c.link;
    }
}

}  // namespace
}  // namespace torvale
