#include "main/check.h"

#include <gmock/gmock.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "async/runtime.h"
#include "platform/testing.h"

namespace torvale {
namespace {

std::string run_check(const std::string& path) {
    return Runtime().run(check_profile(path)).json;
}

TEST(Check, PrintsOneLine) {
    const testing::TemporaryFolder folder;
    const std::string path = folder.path / "profile.yaml";
    auto check = [&](std::string_view text) {
        std::ofstream(path) << text;
        return run_check(path);
    };
    EXPECT_EQ(check("mode: rule"), R"({"warnings":[]})");
    EXPECT_EQ(check("port: -1\nproxies: [{name: a, type: sudoku}]"),
              R"({"warnings":[{"level":"warning","code":"out_of_range","path":"port","message":)"
              R"("port is ignored: -1 is out of range","key":"port"},{"level":"warning","code":)"
              R"("proxy_quarantined","path":"proxies.a","message":"a: proxy type 'sudoku' is not )"
              R"(supported by this core","subject":{"kind":"node","name":"a"}}]})");
    EXPECT_THAT(check("proxies: [{name: \"\\x9B\\x7Fé\", type: sudoku}]"),
                ::testing::HasSubstr(R"("name":"\u009b\u007fé")"));
    EXPECT_THAT(check("geox-url: {mmdb: ''}\nrules: ['AND,((GEOIP,CN),(NETWORK,tcp)),DIRECT']"),
                ::testing::HasSubstr("needs the database MMDB"));
    for (const char* good : {"geox-url: {mmdb: 'http://a.test/'}\nrules: ['GEOIP,CN,DIRECT']",
                             "rules: ['GEOIP,LAN,DIRECT', 'SRC-GEOIP,!lan,DIRECT']"})
        EXPECT_EQ(check(good), R"({"warnings":[]})") << good;
    EXPECT_EQ(check("["), R"({"error":"yaml: line 2: did not find expected node content"})");
    std::filesystem::resize_file(path, 4ull << 30);
    EXPECT_THAT(run_check(path), ::testing::HasSubstr("length limit exceeded"));
    std::remove(path.c_str());
    EXPECT_EQ(run_check(path), R"({"error":"open )" + path + R"(: no such file or directory"})");
}

TEST(Check, SaysWhatTheStartWouldSay) {
    const testing::TemporaryFolder folder;
    const std::string path = folder.path / "profile.yaml";
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"dns: {enable: true, listen: 0.0.0.0, nameserver: [1.1.1.1]}", "dns.listen"},
        {"external-controller: 127.0.0.1", "external-controller"},
        {"{port: 8080, allow-lan: true, bind-address: here}", "bind-address"},
        {"tun: {enable: true, dns-hijack: [here]}", "tun"},
        {"tls: {custom-certifactes: [here]}", "tls"},
        {"rule-providers: {a: {type: http, behavior: domain, url: here}}", "rule-providers.a.url"},
        {"proxies: [{name: a, type: ss, server: s, port: 1, cipher: x, password: p}]", "proxies.a"},
        {"listeners: [{name: a, type: shadowsocks, port: 8080, cipher: x, password: p}]",
         "listeners.a"},
    };
    for (const auto& [text, place] : cases) {
        std::ofstream(path) << text;
        EXPECT_THAT(run_check(path),
                    ::testing::HasSubstr(R"("path":")" + std::string(place) + "\""))
            << text;
    }
    // They lie in the home of the core that will run.
    std::ofstream(path) << "listeners: [{name: a, type: trojan, port: 8080, users: [{username: a, "
                           "password: p}], certificate: a.pem, private-key: b.pem}]";
    EXPECT_EQ(run_check(path), R"({"warnings":[]})");
}

}  // namespace
}  // namespace torvale
