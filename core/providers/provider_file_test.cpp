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

// Strangers write these files, often by programs of their own.
TEST(ProviderFile, LosesOnlyWhatIsBroken) {
    const struct {
        std::string_view entry;  // between two good ones
        std::string_view left;   // of it
        std::string_view left_out = "1 entries of `proxies` can't be read and are left out: yaml: ";
    } cases[] = {
        {"  - {name: @b}", ""},
        {"  - {name: b, name: b}", ""},
        {"  - name: b: b\n    alpn:\n      - h2", ""},
        {"  - {name: \"\a\"}", ""},
        {"\t- name: b\n\t  alpn:\n\t\t- h2", R"({"name":"b","alpn":["h2"]},)", ""},
        {"  - {name: b\xF0\x9F\x87}", "{\"name\":\"b\uFFFD\"},", ""},
        {"  - b", "", "1 items of `proxies` are no maps and are left out"},
    };
    for (const auto& c : cases) {
        const std::string text = "port: 1\nproxies:\n  - name: a\n\n" + std::string(c.entry) +
                                 "\n  # last\n  - {name: c}\nrules:\n  - MATCH,a";
        const auto file = read_provider_file(text, "", text.size());
        ASSERT_TRUE(file) << text;
        EXPECT_EQ(to_json(file->entries),
                  R"([{"name":"a"},)" + std::string(c.left) + R"({"name":"c"}])");
        EXPECT_THAT(file->left_out, testing::StartsWith(c.left_out)) << text;
    }
}

TEST(ProviderFile, TellsWhatCameInPlaceOfNodes) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"\r\n", "it is empty: "},
        {"<html><a href='https://a.test/'>: Renew</a>", "it is a web page: "},
        {"Your plan has expired", "it says \"Your plan has expired\": "},
        {"订阅已过期", "it says \"订阅已过期\": "},
        {"Error: no such token", "it says \"no such token\": "},
        {R"({"code": 1, "msg": "no\u001b plan"})", R"(it says "no\x1b plan": )"},
        {"- {name: a, password: secret}", "yaml: "},
    };
    for (const auto& [text, notice] : cases)
        EXPECT_THAT(read_provider_file(text, "", 100).error().text(), testing::StartsWith(notice));
}

TEST(ProviderFile, RefusesMoreNodesThanMemoryBears) {
    std::string links;
    for (int i = 0; i < 200'000; ++i)
        links += "http://a:1\n";
    const auto entries = read_provider_file(links, "", links.size());
    EXPECT_THAT(entries.error().text(), testing::EndsWith("more than 100000 links"));
}

}  // namespace
}  // namespace torvale
