#include <gmock/gmock.h>

#include "profile/raw_profile.h"

namespace torvale {
namespace {

std::string show(const ProfileWarning& w) {
    std::string out = w.level == ProfileWarning::Level::Info ? "info " : "warning ";
    out += w.code + " " + w.path + ": " + w.message;
    return out;
}

// What a profile's text comes to before its sections are typed: its faults and warnings.
std::string read(std::string_view text) {
    auto profile = load_raw_profile(text);
    if (!profile) {
        auto* fault = profile.error().find<TextFault>();
        return fault->message + (fault->line ? " @" + std::to_string(*fault->line) : "");
    }
    std::string out;
    for (const ProfileWarning& warning : profile->warnings)
        out += (out.empty() ? "" : "\n") + show(warning);
    return out;
}

TEST(RawProfile, ReportsOddKeysAndWrongShapes) {
    const struct {
        std::string_view text;
        std::string_view outcome;
    } cases[] = {
        {"", ""},
        {"dns: null", ""},
        {"dns: 5", "yaml: unmarshal errors: cannot unmarshal number into dns"},
        {"rules: MATCH", "yaml: unmarshal errors: cannot unmarshal string into []string (rules)"},
        {"rules: [{a: 1}]", "yaml: unmarshal errors: cannot unmarshal map into string (rules)"},
        {"sub-rules: {a: {x: 1}}",
         "yaml: unmarshal errors: cannot unmarshal map into []string (sub-rules[a])"},
        {"proxies:\n- {name: a}\n- text",
         "yaml: unmarshal errors: proxies[1]: cannot unmarshal string into map[string]interface {} "
         "@3"},
        {"proxy-providers: {p: []}",
         "proxy-providers[p]: yaml: unmarshal errors: cannot unmarshal sequence into "
         "proxy-providers"},
        {"port: abc",
         "yaml: unmarshal errors: 'port' expected type 'int', got unconvertible type 'string'"},
        {"authentication: [bob]",
         "yaml: unmarshal errors: authentication: no entry is user:password"},
        {"iptables: {enable: false}\nlgbm-url: ''\ngeodata-mode: true\nfoo: 1",
         "info unsupported_key iptables: key is not supported by this core and is ignored\n"
         "info unknown_key foo: unknown key"},
        {"global-client-fingerprint: chrome",
         "info unsupported_key global-client-fingerprint: key was removed and is ignored; set "
         "client-fingerprint on each node instead"},
        {"dns: {foo: 1, fallback-filter: {bar: 1}}\ntun: {dns-mode: x, foo: 1}",
         "info unknown_key dns.foo: unknown key\n"
         "info unknown_key dns.fallback-filter.bar: unknown key\n"
         "info unknown_key tun.foo: unknown key"},
        {"profile: {smart-collector-size: 10}",
         "info unsupported_key profile.smart-collector-size: key is not supported by this core and "
         "is ignored"},
        {"x-templates: {base: &b {type: ss}}\nproxies: [{<<: *b}]\ndns: {y: &y 1}\nz: {a: 1}",
         "info unknown_key z: unknown key"},
        {"a: \xff", "yaml: invalid leading UTF-8 octet"},
        {"\xEF\xBB\xBFmode: rule", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(read(c.text), c.outcome) << c.text;
}

TEST(RawProfile, MergesSectionsOverDefaults) {
    auto profile = load_raw_profile(R"(
dns: {own: 1, enable: true, ipv6-timeout: ~, nameserver: ~, fallback-filter: {geoip: true}}
sniffer: {sniff: {TLS: {ports: [443, 8443-8444]}}}
)");
    ASSERT_TRUE(profile);
    const YamlMapping& dns = profile->dns;
    EXPECT_EQ(dns.begin()->first, "enable");
    EXPECT_EQ(*dns.find("enable"), YamlValue(true));
    EXPECT_EQ(*dns.find("ipv6-timeout"), YamlValue(100));
    EXPECT_EQ(*dns.find("nameserver"), YamlValue());
    EXPECT_EQ(dns.find("fallback-filter")->mapping()->size(), 5u);
    EXPECT_EQ((dns.end() - 1)->first, "own");

    const YamlValue ports = YamlSequence{"443", "8443-8444"};
    EXPECT_EQ(*profile->sniffer.find("sniff")->mapping()->find("TLS")->mapping()->find("ports"),
              ports);

    const YamlMapping settings = to_mapping(*profile, ProfileView::Settings);
    EXPECT_EQ(*settings.find("proxies"), YamlValue());
    EXPECT_EQ(settings.find("mesh"), nullptr);
    EXPECT_EQ(*settings.find("dns"), YamlValue(dns));
}

}  // namespace
}  // namespace torvale
