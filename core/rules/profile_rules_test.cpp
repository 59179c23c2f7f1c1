#include "rules/profile_rules.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/ascii_domain.h"
#include "base/text.h"
#include "base/thread_time.h"
#include "geo/sample_files.h"
#include "rules/evaluation.h"
#include "rules/rule_set_compiler.h"
#include "rules/testing.h"

namespace torvale {
namespace {

class ProfileRules : public RulesTest {
  protected:
    Result<CompiledRules> compile(const std::vector<std::string>& rules,
                                  const std::vector<std::string>& sub_rules = {}) {
        TextList texts;
        for (const std::string& rule : rules)
            texts.add(rule);
        std::vector<SubRuleList> lists(1, {.name = "list"});
        for (const std::string& rule : sub_rules)
            lists[0].rules.push_back(parse_rule_line(rule).value());
        return compile_profile_rules(texts, lists, sources);
    }

    // The first match of a name, or of an address.
    static RuleVerdict match(RuleMatcher& matcher, std::string_view destination) {
        InboundRequest request{.inbound = std::make_shared<InboundInfo>(),
                               .destination = DomainAddress()};
        RuleMatchInput input{.request = &request, .resolved = true};
        input.destination_ip = IpAddress::parse(destination);
        if (!input.destination_ip) input.host = destination;
        return matcher.next(input);
    }
    static std::string target(RuleProgramSet& rules, std::string_view destination) {
        auto verdict = match(*rules.start(), destination);
        auto* found = std::get_if<RuleMatch>(&verdict);
        return found ? found->target : "none";
    }
};

TEST_F(ProfileRules, ListsWhatUsersWrote) {
    write("Country.mmdb", sample::mmdb({{"10.0.0.0/8", sample::country("CN")}}));
    const std::pair<std::string, std::string> cases[] = {
        {"domain-suffix,A.b,X", "DomainSuffix A.b"},
        {"GEOIP,CN,X,src", "SrcGeoIP cn"},
        {"IP-CIDR6,2001:DB8:0::/32,X", "IPCIDR 2001:db8::/32"},
        {"DST-PORT,443-80/7,X", "DstPort 443-80/7"},
        {"IN-TYPE,socks/http,X", "InType SOCKS/HTTP"},
        {"IN-USER,a/ b,X", "InUser a/ b"},
        {"PROCESS-NAME,Größe,X", "ProcessName Größe"},
        {"NETWORK,UDP,X", "Network udp"},
        {"SUB-RULE,(NETWORK,tcp),list", "SubRules (NETWORK,tcp)"},
        {"AND,((DOMAIN-SUFFIX,ab),(NETWORK,UDP),(GEOIP,CN,src)),X",
         "AND ((DomainSuffix,ab) && (Network,udp) && (SrcGeoIP,cn))"},
        {"OR,((NOT,((UID,1/2-3))),(IN-NAME,a/ b)),X", "OR ((NOT,(!(Uid,1/2-3))) || (InName,a/b))"},
        {"MATCH,X", "Match "},
    };
    std::vector<std::string> rules;
    for (const auto& [rule, listed] : cases)
        rules.push_back(rule);
    auto views = compile(rules).value().programs->list();
    ASSERT_EQ(views.size(), std::size(cases));
    for (size_t i = 0; i < views.size(); i++)
        EXPECT_EQ(to_lower(views[i].type + " " + views[i].payload), to_lower(cases[i].second));
    EXPECT_EQ(views[0].payload, "a.b");
    EXPECT_EQ(views[8].target, "list");
}

TEST_F(ProfileRules, SaysWhichRuleFails) {
    auto error = [&](const std::string& rule) { return compile({"MATCH,X", rule}).error().text(); };
    EXPECT_EQ(error("FOO,a,X"), "rules[1] [FOO,a,X] error: unsupported rule type: FOO");
    EXPECT_EQ(error("RULE-SET,a,X"), "rules[1] [RULE-SET,a,X] error: rule set [a] not found");
    EXPECT_EQ(compile({}, {"MATCH,X", "RULE-SET,a,X"}).error().text(),
              "sub-rules[list][1] [RULE-SET,a,X] error: rule set [a] not found");
    EXPECT_EQ(compile_profile_rules({}, std::vector<SubRuleList>(1), sources).error().text(),
              "sub-rule name is empty");

    Error missing = compile({"GEOIP,cn,X"}).error();
    EXPECT_EQ(missing.text(),
              "rules[0] [GEOIP,cn,X] error: can't find MMDB: " + folder + "/geoip.ostradb");
    EXPECT_EQ(missing.find<GeoDatabaseFault>()->kind, GeoKind::Country);
    EXPECT_TRUE(compile({"GEOIP,!LAN,X"}));
}

// Nor do lists of them.
TEST_F(ProfileRules, DoNotMatchWithoutConditions) {
    for (const char* rule :
         {"AND,(DOMAIN,a)", "OR,(DOMAIN,a)", "NOT,((AND,(DOMAIN,a)))", "NOT,((OR,(DOMAIN,a)))",
          "AND,((DOMAIN,a),(AND,(DOMAIN,a)))", "DOMAIN-SUFFIX,+.a"}) {
        EXPECT_EQ(target(*compile({std::string(rule) + ",X"})->programs, "a"), "none") << rule;
        const auto list = compile_rule_set_file(rule, {}, RuleSetBehavior::Classical, 100, sources);
        EXPECT_FALSE(rule_set_matches(*list.value().set, "a", {}, nullptr)) << rule;
    }
}

TEST_F(ProfileRules, GeoDatabasesComeAndChangeWhileRulesStay) {
    write("Country.mmdb", sample::mmdb({{"10.0.0.0/8", sample::country("CN")}}));
    auto compiled = compile({"IP-ASN,64500,Asn", "NOT,((IP-ASN,1)),No", "GEOIP,cn,Country"});
    RuleProgramSet& rules = *compiled.value().programs;
    EXPECT_TRUE(compiled->misses_asn_database);
    EXPECT_EQ(target(rules, "10.0.0.1"), "Country");
    EXPECT_EQ(target(rules, "11.0.0.1"), "none");

    write("Country.mmdb", sample::mmdb({{"11.0.0.0/8", sample::country("CN")}}));
    EXPECT_TRUE(geo->reload(GeoKind::Country));
    EXPECT_EQ(target(rules, "11.0.0.1"), "Country");

    write("ASN.mmdb",
          sample::mmdb({{"10.0.0.0/8",
                         sample::map({{"autonomous_system_number", sample::number(64500)},
                                      {"autonomous_system_organization", sample::text("A")}})}},
                       {"GeoLite2-ASN"}));
    EXPECT_TRUE(geo->reload(GeoKind::Asn));
    auto matcher = rules.start();
    EXPECT_EQ(std::get<RuleMatch>(match(*matcher, "10.0.0.1")).target, "Asn");
    EXPECT_EQ(matcher->take_lookups().destination_asn, "64500 A");
    EXPECT_EQ(target(rules, "11.0.0.1"), "No");
}

TEST_F(ProfileRules, TestWhatTheirTypesSay) {
    const auto inbound = std::make_shared<InboundInfo>(InboundKind::Socks5, "door", "me");
    const InboundRequest request{.inbound = inbound,
                                 .source = {*IpAddress::parse("10.0.0.1"), 1001},
                                 .destination = SocketAddress{*IpAddress::parse("10.0.0.2"), 1002},
                                 .inbound_address = SocketAddress{{}, 1003},
                                 .user_agent = "Agent/1",
                                 .dscp = 10};
    const ProcessInfo process{"Curl", "/usr/bin/Curl", 1000};
    const RuleMatchInput input{.request = &request,
                               .destination_ip = request.destination.socket()->ip,
                               .process = &process,
                               .process_looked_up = true,
                               .rematch_name = "again"};
    // What fits the connection, and what would if the type looked at something else.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"SRC-PORT", "1001", "1002-1003"},
        {"DST-PORT", "1002", "1001/1003"},
        {"IN-PORT", "1003", "1001-1002"},
        {"DSCP", "8-12", "0"},
        {"IN-TYPE", "http/socks", "HTTP"},
        {"IN-NAME", "a/door", "me/again/Agent/1"},
        {"IN-USER", "a/me", "door/again"},
        {"REMATCH-NAME", "a/again", "door/me"},
        {"UID", "999-1001", "1001"},
        {"PROCESS-NAME", "curl", "/usr/bin/curl"},
        {"PROCESS-PATH", "/usr/bin/curl", "curl"},
        {"PROCESS-NAME-WILDCARD", "C?rl", "/usr/*"},
        {"PROCESS-PATH-WILDCARD", "/usr/*", "C?rl"},
        {"PROCESS-NAME-REGEX", "^curl$", "/"},
        {"PROCESS-PATH-REGEX", "/curl$", "^curl"},
        {"USER-AGENT", "Agent/*", "agent/*"},
        {"SRC-IP-CIDR", "10.0.0.1/32", "10.0.0.2/32"},
        {"IP-CIDR", "10.0.0.2/32", "10.0.0.1/32"},
    };
    for (const auto& [type, fitting, other] : cases) {
        const auto rule = [&](const char* payload) {
            return std::string(type) + "," + payload + "," + payload;
        };
        const auto rules = compile({rule(other), rule(fitting)}).value().programs;
        const RuleVerdict verdict = rules->start()->next(input);
        const auto* found = std::get_if<RuleMatch>(&verdict);
        EXPECT_EQ(found ? found->target : "none", fitting) << type;
    }
}

TEST_F(ProfileRules, TakeNoLongerHoweverManyPatternsWouldNeverEnd) {
    std::vector<std::string> lines;
    for (int i = 0; i < 300; ++i) {
        lines.push_back(fmt::format("DOMAIN-REGEX,(?=a)(a+)+[{}]$,No", i));
        lines.push_back(fmt::format("AND,((DOMAIN-REGEX,(?=a)(a+)+[{}x]$)),No", i));
    }
    lines.push_back("MATCH,Yes");
    const auto rules = compile(lines).value().programs;
    const auto begun = thread_time();
    EXPECT_EQ(target(*rules, std::string(60, 'a') + "!"), "Yes");
    EXPECT_LT(thread_time() - begun, std::chrono::seconds(1));
}

TEST_F(ProfileRules, KnowsNamesOfEveryScriptAsTheNetworkDoes) {
    auto rules = compile({"DOMAIN-SUFFIX,ÄÖ.example,X"}).value().programs;
    EXPECT_EQ(target(*rules, "a.xn--4ca0b.example"), "X");
    EXPECT_EQ(rules->list()[0].payload, "ÄÖ.example");
    for (const char* part : {"DOMAIN-KEYWORD,Größe,X", "DOMAIN-REGEX,^größe,X",
                             "DOMAIN-WILDCARD,Größe*,X", "DOMAIN-WILDCARD,*ßenwahn。example。,X",
                             "AND,((DOMAIN-KEYWORD,größe),(NETWORK,tcp)),X"}) {
        rules = compile({part}).value().programs;
        EXPECT_EQ(target(*rules, to_ascii_domain("größenwahn.example").value()), "X") << part;
    }
}

// They take longer than all else.
TEST_F(ProfileRules, RunScriptsOnlyWhereTheConnectionItselfDecidesNothing) {
    const std::pair<const char*, bool> cases[] = {
        {"AND,((SCRIPT,s),(DOMAIN,other)),X", false},
        {"OR,((SCRIPT,s),(SCRIPT,t),(NOT,((DOMAIN,other)))),X", false},
        {"AND,((SCRIPT,s),(OR,((DOMAIN,other),(DST-PORT,1)))),X", false},
        {"AND,((SCRIPT,s),(DOMAIN,name)),X", true},
    };
    const InboundRequest request{.inbound = std::make_shared<InboundInfo>(),
                                 .destination = DomainAddress()};
    for (const auto& [rule, runs] : cases) {
        const auto rules = compile({rule}).value().programs;
        const RuleVerdict verdict = rules->start()->next({.request = &request, .host = "name"});
        EXPECT_EQ(std::holds_alternative<NeedScript>(verdict), runs) << rule;
    }
}

// A rule set that may not resolve says no for want of an address. The question of a later test
// brings one, but then another question has the whole rule tried again, and it must still say no.
TEST_F(ProfileRules, AnswersStayWhateverIsAskedLater) {
    TextList entries;
    for (const char* entry : {"IP-CIDR,10.0.0.1/32", "DST-PORT,1"})
        entries.add(entry);
    const auto behavior = RuleSetBehavior::Classical;
    rule_sets["set"] = std::make_shared<RuleSetSlot>(behavior);
    rule_sets["set"]->replace(compile_rule_set(entries, behavior, sources).set);
    const auto rules = compile({"OR,((RULE-SET,set,no-resolve),(IP-CIDR,11.0.0.0/8),"
                                "(PROCESS-NAME,none)),X"})
                           .value()
                           .programs;

    const InboundRequest request{.inbound = std::make_shared<InboundInfo>(),
                                 .destination = DomainAddress()};
    RuleMatchInput input{.request = &request, .host = "a.test"};
    const auto matcher = rules->start();
    EXPECT_TRUE(std::holds_alternative<NeedResolve>(matcher->next(input)));
    input.resolved = true;
    input.destination_ip = IpAddress::parse("10.0.0.1");
    EXPECT_TRUE(std::holds_alternative<NeedProcess>(matcher->next(input)));
    input.process_looked_up = true;
    EXPECT_TRUE(std::holds_alternative<NoMatch>(matcher->next(input)));
}

TEST_F(ProfileRules, TellWhetherTheyReadRequests) {
    const auto& mixed = rule_sets["mixed"] = std::make_shared<RuleSetSlot>(std::nullopt);
    const std::pair<const char*, bool> cases[] = {
        {"DOMAIN,a.test,X", false},
        {"URL-REGEX,^http,X", true},
        {"AND,((NETWORK,tcp),(USER-AGENT,curl*)),X", true},
        {"RULE-SET,mixed,X", false},
    };
    for (const auto& [rule, reads] : cases)
        EXPECT_EQ(compile({rule}).value().programs->reads_requests(), reads) << rule;

    const auto rules = compile({"RULE-SET,mixed,X"}).value().programs;
    TextList entries;
    entries.add("USER-AGENT,curl*");
    mixed->replace(compile_rule_set(entries, RuleSetBehavior::Classical, sources).set);
    EXPECT_TRUE(rules->reads_requests());
}

TEST_F(ProfileRules, CountsHitsAndMisses) {
    // A run of ten, a way into a sub-rule, and the rest.
    std::vector<std::string> lines;
    for (char c = 'a'; c < 'k'; c++)
        lines.push_back("DOMAIN," + std::string(1, c) + ",X");
    lines.insert(lines.end(), {"SUB-RULE,(DOMAIN-KEYWORD,s),list", "DOMAIN,z,X"});
    auto rules = compile(lines, {"DOMAIN,s1,X", "DOMAIN,s2,PASS"}).value().programs;
    auto counts = [&] {
        std::string text;
        for (const RuleView& view : rules->list()) {
            EXPECT_EQ(view.last_hit.has_value(), view.hits > 0);
            EXPECT_EQ(view.last_miss.has_value(), view.misses > 0);
            text += std::to_string(view.hits) + "/" + std::to_string(view.misses) +
                    (view.disabled ? "- " : " ");
        }
        return text;
    };
    target(*rules, "a");
    EXPECT_FALSE(rules->disable(0, true));
    rules->count_hits(true);
    EXPECT_EQ(counts(), "0/0 0/0 0/0 0/0 0/0 0/0 0/0 0/0 0/0 0/0 0/0 0/0 ");
    for (const char* name : {"c", "c", "z", "none"})
        target(*rules, name);
    EXPECT_EQ(counts(), "0/4 0/4 2/2 0/2 0/2 0/2 0/2 0/2 0/2 0/2 0/2 1/1 ");

    // What matches in a sub-rule counts for the rule that led there, once the connection takes it.
    auto matcher = rules->start();
    auto found = std::get<RuleMatch>(match(*matcher, "s1"));
    EXPECT_TRUE(found.in_sub_rule);
    EXPECT_EQ(found.rule.index, 10u);
    EXPECT_EQ(found.rule.type, "SubRules");
    EXPECT_EQ(counts(), "0/5 0/5 2/3 0/3 0/3 0/3 0/3 0/3 0/3 0/3 0/2 1/1 ");
    matcher->take_lookups();
    EXPECT_EQ(counts(), "0/5 0/5 2/3 0/3 0/3 0/3 0/3 0/3 0/3 0/3 1/2 1/1 ");

    // Rules that are switched off neither match nor miss.
    EXPECT_TRUE(rules->disable(2, true));
    EXPECT_FALSE(rules->disable(2, true));
    EXPECT_EQ(target(*rules, "c"), "none");
    EXPECT_EQ(counts(), "0/6 0/6 2/3- 0/4 0/4 0/4 0/4 0/4 0/4 0/4 1/3 1/2 ");
    EXPECT_TRUE(rules->disable(2, false));
    EXPECT_EQ(target(*rules, "c"), "X");
    EXPECT_EQ(counts(), "0/7 0/7 3/3 0/4 0/4 0/4 0/4 0/4 0/4 0/4 1/3 1/2 ");

    EXPECT_FALSE(rules->count_hits(false));
    EXPECT_FALSE(rules->count_hits(true));
    EXPECT_EQ(rules->list()[2].hits, 0u);
    rules->disable(2, true);
    EXPECT_FALSE(rules->count_hits(true));
    EXPECT_EQ(target(*rules, "c"), "none");
    EXPECT_TRUE(rules->count_hits(false));
    EXPECT_EQ(target(*rules, "c"), "X");
}

}  // namespace
}  // namespace torvale
