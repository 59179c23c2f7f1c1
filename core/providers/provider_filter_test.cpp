/*
 * Runs one small list of proxies through filter_provider_entries under four configs and compares
 * the JSON that comes out, or the text of the error.
 */
#include "providers/provider_filter.h"

#include <gmock/gmock.h>

#include "yaml/document.h"
#include "yaml/json.h"

namespace torvale {
namespace {

std::vector<Pattern> patterns(std::initializer_list<std::string_view> texts) {
    std::vector<Pattern> compiled;
    for (std::string_view text : texts)
        compiled.push_back(Pattern::compile(text).value());
    return compiled;
}

TEST(ProviderFilter, ChoosesAndRewritesEntries) {
    const YamlDocument document = load_yaml(R"(
proxies:
- {name: HK-01, type: ss, UDP: true}
- {name: SG-02, type: VMess}
- {name: HK-01, type: trojan}
- {name: HK-old, type: ss}
- {name: US-03, type: ssh}
- {name: 5, type: ss}
- {name: HK-04}
)")
                                      .value();
    const YamlSequence& entries = *document.root.find("proxies")->sequence();

    auto names = [&](const ProxyProviderConfig& provider) -> std::string {
        auto kept = filter_provider_entries(provider, entries);
        return kept ? to_json(*kept) : kept.error().text();
    };
    // Only the first HK-01 and the numeric name 5 are left. Types are excluded whatever their
    // case, the second HK-01 repeats a name, and HK-04, which has no type, goes while exclude_type
    // is set. The override replaces the key `UDP`, so no node has both spellings.
    ProxyProviderConfig provider{.filter_patterns = patterns({""})};
    provider.override.udp = false;
    provider.exclude_patterns = patterns({"old"});
    provider.exclude_type = "SSH|vmess";
    EXPECT_EQ(names(provider),
              R"([{"name":"HK-01","type":"ss","udp":false},{"name":"5","type":"ss","udp":false}])");

    // SG comes first as its pattern does, and HK|SG doesn't give it twice. The rule makes 02-SG$
    // of SG-02, with $$ as a plain dollar; HK-old doesn't fit the rule and gets the suffix alone.
    provider = {.filter = "SG`HK", .filter_patterns = patterns({"SG", "HK|SG"})};
    provider.override.proxy_names.push_back({patterns({R"(^(\w+)-(\d+)$)"})[0], "${2}-$1$$"});
    provider.override.additional_suffix = "!";
    EXPECT_EQ(names(provider),
              R"([{"name":"02-SG$!","type":"VMess"},{"name":"01-HK$!","type":"ss","UDP":true},)"
              R"({"name":"HK-old!","type":"ss"},{"name":"04-HK$!"}])");

    // The suffix alone has 20 bytes, above the 10 that this source allows.
    provider.source = ProviderFetch{.size_limit = 10};
    provider.override.additional_suffix = std::string(20, 's');
    EXPECT_EQ(names(provider), "length limit exceeded (limit 10 bytes)");

    provider = {.filter = "x", .filter_patterns = patterns({"x"})};
    EXPECT_EQ(names(provider), "doesn't match any proxy, please check your filter");
}

}  // namespace
}  // namespace torvale
