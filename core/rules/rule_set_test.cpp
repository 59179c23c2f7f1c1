#include "rules/rule_set_compiler.h"

#include <gmock/gmock.h>
#include <zstd.h>

#include "base/byte_budget.h"
#include "rules/ors_file.h"
#include "rules/rule_resources.h"
#include "rules/rule_set_dump.h"
#include "rules/rule_set_payload.h"
#include "rules/testing.h"

namespace torvale {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Format = RuleSetFormat;
constexpr auto kDomain = RuleSetBehavior::Domain;
constexpr auto kIpCidr = RuleSetBehavior::IpCidr;
constexpr auto kClassical = RuleSetBehavior::Classical;
constexpr uint64_t kLimit = 1 << 20;

TEST(RuleSetPayload, IsFoundInEveryFormat) {
    struct Case {
        std::string_view file;
        std::optional<RuleSetFormat> given;
        RuleSetFormat format;
        std::string_view entries;
    };
    const Case cases[] = {
        {"\x28\xB5\x2F\xFDnonsense", {}, Format::Ors, ""},
        {"\x5A\x2A\x4D\x18", {}, Format::Ors, ""},
        {"", {}, Format::Text, ""},
        {"\xEF\xBB\xBF# c\n//c\n a.b \r\n\nc", {}, Format::Text, "a.b|c"},
        {"DOMAIN-SUFFIX,ab.cd\n", {}, Format::Text, "DOMAIN-SUFFIX,ab.cd"},
        {"2001:db8:1:2:3:4:5:0/112", {}, Format::Text, "2001:db8:1:2:3:4:5:0/112"},
        {"a\xFF", {}, Format::Text, "a\uFFFD"},
        {".a\nb", Format::DomainSet, Format::DomainSet, "+.a|b"},
        {"payload:\n- a", Format::Text, Format::Text, "payload:|- a"},
        {"# c\n  'payload' :  # c\n  - a # c\n - 'b''c'\n- \"d\" #\n-\te#f\n",
         {},
         Format::Yaml,
         "a|b'c|d|e#f"},
        {"payload:\n- \"\\x41\"\n- a: b\n- ~\n- c:\n-x\n- [a]\n- 'a' b\n- +.z",
         {},
         Format::Yaml,
         "A|+.z"},
        {"payload:\n", {}, Format::Yaml, ""},
        {"payload:\n  [a,\n  b]\n", {}, Format::Yaml, "a|b"},
        {"payload: [1, true, x, ' ']\nrules: [y]", {}, Format::Yaml, "1|true|x|y"},
        {"payload: [a]", Format::Yaml, Format::Yaml, "a"},
        {"rules:\n- a", Format::Yaml, Format::Yaml, "a"},
    };
    for (const Case& c : cases) {
        auto payload = read_rule_set_payload(c.file, c.given);
        ASSERT_TRUE(payload) << c.file << ": " << payload.error().text();
        EXPECT_EQ(payload->format, c.format) << c.file;
        std::string entries;
        for (size_t i = 0; i < payload->entries.size(); i++)
            entries.append(i ? "|" : "").append(payload->entries[i]);
        EXPECT_EQ(entries, c.entries) << c.file;
    }
}

TEST(RuleSetPayload, RefusesWhatIsNoRuleSet) {
    auto error = [](std::string_view file, std::optional<RuleSetFormat> format = {}) {
        auto payload = read_rule_set_payload(file, format);
        return payload ? "none" : payload.error().text();
    };
    EXPECT_EQ(error("\n<!doctype html>\npayload:\n- a"), "invalid format");
    EXPECT_EQ(error("<html>\nlog in", Format::Text), "invalid format");
    constexpr std::string_view kNoPayload = "file must have a `payload` field";
    for (std::string_view file :
         {"name:", "name: a", "{}", "payload: [[a]]\nrules: [b]", "rules: a"})
        EXPECT_EQ(error(file), kNoPayload) << file;
    EXPECT_EQ(error("a.b\nc", Format::Yaml), kNoPayload);
}

class RuleSets : public RulesTest {
  protected:
    CompiledRuleSet compile(std::string_view file, std::optional<RuleSetBehavior> behavior = {}) {
        auto compiled = compile_rule_set_file(file, {}, behavior, kLimit, sources);
        EXPECT_TRUE(compiled) << file;
        return compiled ? std::move(*compiled) : CompiledRuleSet();
    }
};

TEST_F(RuleSets, CompileByWhatTheyHold) {
    using Both = RuleSet::Mixed;
    auto both = compile("ab.cd\n10.0.0.0/8\n10.1.2.3");
    EXPECT_TRUE(std::holds_alternative<Both>(both.set->content));
    EXPECT_EQ(both.set->rule_count, 3u);

    auto simple = compile("DOMAIN-SUFFIX,ab.cd\ndomain, ef.gh");
    EXPECT_TRUE(std::get<DomainSet>(simple.set->content).matches("x.ab.cd"));
    EXPECT_FALSE(std::get<DomainSet>(simple.set->content).matches("x.ef.gh"));
    auto networks = compile("IP-CIDR,10.0.0.0/8\nIP-CIDR6,::/0");
    EXPECT_EQ(std::get<IpRangeSet>(networks.set->content).ranges().v4.size(), 1u);
    for (std::string_view rules : {"DOMAIN,ab.cd\nIP-CIDR,10.0.0.0/8", "DOMAIN-SUFFIX,*.ab.cd",
                                   "IP-CIDR,10.0.0.0/8,no-resolve", ""})
        EXPECT_TRUE(std::holds_alternative<RuleProgram>(compile(rules).set->content)) << rules;
}

TEST_F(RuleSets, LeaveOutWhatDoesNotFit) {
    auto domains = compile("ab.cd\n10.0.0.0/8\na..b", kDomain);
    EXPECT_EQ(domains.set->rule_count, 1u);
    EXPECT_THAT(domains.warnings,
                ElementsAre("skip invalid domain from rule provider: invalid domain 10.0.0.0/8: "
                            "slash is not allowed",
                            "skip invalid domain from rule provider: invalid domain a..b: label 2 "
                            "is empty"));
    std::string many = "ab.cd";
    for (int i = 0; i < 1000; ++i)
        many += "\na..b";
    EXPECT_EQ(compile(many, kDomain).left_out, 1000u);
    EXPECT_EQ(compile(many, kDomain).warnings.size(), 10u);
    EXPECT_THAT(compile("10.0.0.0/8\n10.1.2.3", kIpCidr).warnings,
                ElementsAre("invalid Ipcidr:[10.1.2.3]"));
    EXPECT_EQ(compile_rule_set_file("a/b", Format::Text, kDomain, kLimit, sources).error().text(),
              "rule set has no usable entries: skip invalid domain from rule provider: invalid "
              "domain a/b: slash is not allowed");

    rule_sets["rules"] = std::make_shared<RuleSetSlot>(kClassical);
    rule_sets["any"] = std::make_shared<RuleSetSlot>(std::nullopt);
    auto rules = compile(
        "MATCH\nDOMAIN,a\nAND,((SCRIPT,a))\nAND,((RULE-SET,rules))\n"
        "AND,((RULE-SET,any))\nDOMAIN-REGEX,(\nGEOIP,cn\nGEOIP,de\nDOMAIN,b",
        kClassical);
    EXPECT_EQ(rules.set->rule_count, 2u);
    std::string missing = "can't find MMDB: " + folder + "/geoip.ostradb";
    EXPECT_THAT(
        rules.warnings,
        ElementsAre(
            "parse classical rule [MATCH] error: unsupported rule type on classical rule-set: "
            "MATCH",
            "parse classical rule [AND,((SCRIPT,a))] error: classical[1] [AND,((SCRIPT,a))] error: "
            "unsupported rule type on classical rule-set: SCRIPT",
            ::testing::EndsWith("classical rule sets cannot reference classical rule sets"),
            ::testing::EndsWith("a classical rule set can only reference a rule set that declares "
                                "behavior domain or ipcidr"),
            ::testing::HasSubstr("error parsing regexp: "),
            "parse classical rule [GEOIP,cn] error: classical[1] [GEOIP,cn] error: " + missing,
            "parse classical rule [GEOIP,de] error: classical[1] [GEOIP,de] error: " + missing));
    ASSERT_EQ(rules.geo_faults.size(), 1u);
    EXPECT_EQ(rules.geo_faults[0].kind, GeoKind::Country);
}

TEST_F(RuleSets, ConvertToTheCompactForm) {
    auto converted = convert_rule_set("a.b\n+.c", false).value();
    EXPECT_EQ(converted.behavior, kDomain);
    auto domains = compile(converted.compact);
    EXPECT_EQ(domains.format, Format::Ors);
    EXPECT_EQ(domains.set->rule_count, 2u);
    EXPECT_TRUE(std::get<DomainSet>(domains.set->content).matches("x.c"));
    EXPECT_EQ(inspect_rule_set(converted.compact, false)->behavior, kDomain);

    auto networks = convert_rule_set("10.0.0.1\n2001:db8::/32", false).value();
    EXPECT_EQ(networks.behavior, kIpCidr);
    auto set = std::get<IpRangeSet>(compile(networks.compact, kIpCidr).set->content);
    EXPECT_TRUE(set.matches(IpAddress::parse("10.0.0.1").value()));
    EXPECT_TRUE(set.matches(IpAddress::parse("2001:db8::1").value()));
    EXPECT_FALSE(set.matches(IpAddress::parse("10.0.0.2").value()));

    EXPECT_THAT(convert_rule_set("payload:\n- DOMAIN,a\n- PROCESS-NAME,b", false)->compact,
                IsEmpty());
    EXPECT_EQ(inspect_rule_set("a\n10.0.0.0/8", false)->behavior, kClassical);
    EXPECT_EQ(inspect_rule_set("", true)->behavior, kClassical);
    const std::pair<std::string_view, std::string_view> refused[] = {
        {"a\n10.0.0.0/8", "rule set mixes domains and IP ranges"},
        {"", "rule set has no usable entries"},
        {"a..b", "rule set has no usable entries"},
        {"\x28\xB5\x2F\xFD", "rule set is not a readable ors file"},
    };
    for (auto [file, error] : refused)
        EXPECT_EQ(convert_rule_set(file, false).error().text(), error);
}

TEST(RuleSetDump, GivesTheFewestLinesBack) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"b\n+.a\n.c\n*.d", "*.d\n+.a\n.c\nb\n"},
        {"10.0.0.1\n10.0.0.2\n10.1.0.0/17\n10.1.128.0/17\n2001:db8::/33\n2001:db8:8000::/33",
         "10.0.0.1/32\n10.0.0.2/32\n10.1.0.0/16\n2001:db8::/32\n"},
        {"0.0.0.0/0\n::/0", "0.0.0.0/0\n::/0\n"},
    };
    for (const auto& [rules, text] : cases)
        EXPECT_EQ(dump_rule_set(convert_rule_set(rules, false)->compact), text);
    EXPECT_THAT(dump_rule_set("a.b").error().text(), ::testing::HasSubstr("\n"));
}

TEST_F(RuleSets, ServeOtherSectionsAndFollowTheirContent) {
    rule_sets["domains"] = std::make_shared<RuleSetSlot>(kDomain);
    auto& any = rule_sets["any"] = std::make_shared<RuleSetSlot>(std::nullopt);
    auto resources = make_rule_resources(sources);
    EXPECT_EQ(resources->domain_rule_set("x").error().text(), "rule-set x not found");
    EXPECT_EQ(resources->ip_rule_set("x").error().text(), "not found rule-set: x");
    EXPECT_EQ(resources->ip_rule_set("domains").error().text(),
              "rule provider type error, expect ipcidr,actual domain");
    EXPECT_TRUE(resources->geoip("cn").error().find<GeoDatabaseFault>()->is_missing);

    const IpAddress address = IpAddress::parse("10.0.0.1").value();
    auto names = resources->domain_rule_set("any").value();
    EXPECT_FALSE(any->is_used_for_addresses());
    auto addresses = resources->ip_rule_set("any").value();
    EXPECT_TRUE(any->is_used_for_addresses());
    EXPECT_FALSE(names->matches("a.b") || addresses->matches(address));
    for (std::string_view content : {"a.b\n10.0.0.0/8", "DOMAIN,a.b\nIP-CIDR,10.0.0.0/8"}) {
        any->replace(compile(content).set);
        EXPECT_TRUE(names->matches("a.b") && addresses->matches(address)) << content;
        EXPECT_FALSE(names->matches("b"));
    }
}

// The content of a compact file, and back.
std::string unpack(std::string_view file) {
    std::string content(1 << 16, 0);
    content.resize(ZSTD_decompress(content.data(), content.size(), file.data(), file.size()));
    return content;
}
std::string pack(std::string_view content) {
    std::string file(ZSTD_compressBound(content.size()), 0);
    file.resize(ZSTD_compress(file.data(), file.size(), content.data(), content.size(), 1));
    return file;
}

TEST(OrsFile, RefusesDamage) {
    DomainSetBuilder builder;
    for (char c = 'a'; c <= 'z'; c++)
        EXPECT_TRUE(builder.add("+." + std::string(3, c) + ".example"));
    const std::string file = write_ors(std::move(builder).build(), 26);
    const std::string content = unpack(file);
    EXPECT_TRUE(read_ors(file, kDomain, kLimit));
    EXPECT_EQ(read_ors(file, kIpCidr, kLimit).error().text(), "invalid behavior");
    for (size_t size = 0; size < file.size(); size++)
        EXPECT_FALSE(read_ors(file.substr(0, size), {}, kLimit)) << size;

    auto error = [&](size_t at, std::string_view bytes) {
        std::string changed = content;
        changed.replace(at, bytes.size(), bytes);
        auto read = read_ors(pack(changed), {}, kLimit);
        return read ? "none" : read.error().text();
    };
    EXPECT_EQ(error(3, "\x02"), "invalid OrsMagic bytes");
    EXPECT_EQ(error(4, "\x02"), "invalid behavior");
    EXPECT_EQ(error(13, "\x80"), "length is invalid");
    EXPECT_EQ(error(16, "\x01"), "length limit exceeded (limit 1048576 bytes)");
    EXPECT_EQ(error(20, "\x01"), "version is invalid");
    EXPECT_EQ(error(21, "\x02"), "version is invalid");
    EXPECT_EQ(error(22, std::string(8, '\0')), "length is invalid");
    EXPECT_EQ(error(22, "\x01"), "unexpected end of data");
    EXPECT_EQ(read_ors(pack(content + "x"), {}, kLimit).error().text(),
              "trailing bytes in ORS payload");

    // With extra data nothing changes.
    std::string extra = content;
    extra[20] = 5;
    extra.insert(21, "extra");
    EXPECT_TRUE(read_ors(pack(extra), {}, kLimit));

    std::string bomb = pack(std::string(64 << 20, 0));
    EXPECT_TRUE(read_ors(bomb, {}, kLimit).error().find<BudgetExceeded>());
}

}  // namespace
}  // namespace torvale
