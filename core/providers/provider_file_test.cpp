#include "providers/provider_file.h"

#include <gmock/gmock.h>

#include "yaml/json.h"

namespace torvale {
namespace {

TEST(ProviderFile, GivesTheProxiesOrTheReason) {
    auto read = [](std::string_view bytes) {
        auto entries = read_provider_file(bytes, "", 40);
        return entries ? to_json(entries->entries) : entries.error().text();
    };
    EXPECT_EQ(read("\xEF\xBB\xBFproxies: [{name: a}]"), R"([{"name":"a"}])");
    EXPECT_EQ(read("proxies: []"), "[]");
    EXPECT_EQ(read("proxies: [~, {name: a}, b]"), R"([{"name":"a"}])");
    EXPECT_EQ(read("# empty"), "file must have a `proxies` field");
    EXPECT_EQ(read("proxies: ~\nhttp://a:1#n: 1"), "file must have a `proxies` field");
    EXPECT_THAT(read("http://a:1#DE: 1\nhttp://b:1#DE: 2"),
                testing::StartsWith(R"([{"name":"DE: 1","type":"http","server":"a")"));
    EXPECT_EQ(read("proxies: {a: 1}"),
              "yaml: unmarshal errors: cannot unmarshal a non-sequence into proxies");
    EXPECT_EQ(read("proxies: [1]"),
              "yaml: unmarshal errors: cannot unmarshal a non-map into map[string]interface {}");
    EXPECT_EQ(read("dmxlc3M6Ly8="),
              "yaml: unmarshal errors: line 1: cannot unmarshal a non-mapping node into "
              "config.RawConfig, convert v2ray subscribe error: format invalid");
    EXPECT_THAT(read("dHJvamFuOi8vcEBhOjEjbg=="),
                testing::StartsWith(R"([{"name":"n","type":"trojan","server":"a")"));
    EXPECT_EQ(read(std::string(41, ' ')),
              "decrypt config error: length limit exceeded (limit 40 bytes)");
    EXPECT_THAT(read("-----BEGIN AGE ENCRYPTED FILE-----"),
                testing::StartsWith("decrypt config error: "));
}

// Else the nodes before the fault would take the place of the list that is in use.
TEST(ProviderFile, RefusesAListWithAnyFault) {
    const std::string first = "proxies:\n  - {name: a, type: ss, server: a}\n";
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"  - {name: b, type: ss, ser", "yaml: "},  // cut short
        {"  - {name: b, type: ss, server: \"b", "yaml: "},
        {"  - {name: @b}\n  - {name: c}", "yaml: "},
        {"  - {name: b, name: b}\n  - {name: c}", "yaml: line 3: mapping key already defined"},
        {"  - {name: b\xF0\x9F\x87}", "yaml: invalid leading UTF-8 octet"},
    };
    for (const auto& [rest, fault] : cases) {
        const std::string text = first + std::string(rest);
        const auto file = read_provider_file(text, "", text.size());
        ASSERT_FALSE(file) << text;
        EXPECT_THAT(file.error().text(), testing::HasSubstr(fault)) << text;
    }
}

TEST(ProviderFile, RefusesMoreNodesThanMemoryBears) {
    for (std::string_view link : {"http://a:1\n", "ss://a\n"}) {  // good and broken
        std::string links;
        for (int i = 0; i < 200'000; ++i)
            links += link;
        const auto entries = read_provider_file(links, "", links.size());
        EXPECT_THAT(entries.error().text(), testing::EndsWith("more than 100000 links"));
    }
}

}  // namespace
}  // namespace torvale
