/*
 * Tests the profiles in two ways: the real core is run on them in its check mode and has to accept
 * them without a warning, and the written JSON is searched for exact fragments. The first way
 * needs the core's program beside the test's own.
 */
#include "connect/core_profile.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>

#include "json/json.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

// What the core says of a profile; empty when it takes it without a warning.
std::string check(const std::string& profile) {
    const testing::TemporaryFolder folder;
    folder.write("profile", profile);
    // The link leads to the running test program, whose folder also holds the core.
    const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const std::string command =
        fmt::format("{}/QuillmontCore -t -c {}/profile > {}/report", programs.string(),
                    folder.path.string(), folder.path.string());
    const int status = std::system(command.c_str());
    const std::string report = folder.read("report");
    // A report that isn't JSON, or has no warnings in it, counts as silent, so the exit status
    // alone then decides.
    const auto read = json::read<json::Value>(report);
    const json::Value* warnings = read ? read->find("warnings") : nullptr;
    const bool silent = !warnings || *warnings == json::Value{json::Value::Array()};
    return status == 0 && silent ? "" : report;
}

// Overwrites the node's code, port and sni. The target of the rule has to equal kNodeName.
ProfileRequest request_for(NodeInfo node) {
    node.code = "a";
    node.port = 443;
    node.sni = "node.example";
    return {
        .node = std::move(node), .credential = "secret", .routing = {.rules = {"MATCH,quillmont"}}};
}

TEST(CoreProfile, IsTakenByTheCoreWithoutAWord) {
    const NodeInfo kNodes[] = {
        {.addresses = {"a.example"}},
        {.addresses = {"203.0.113.7"}, .hop_range = "20000-30000,40000"},
        {.addresses = {"2001:db8::7"}, .hop_range = "5", .hop_interval = 7, .up_mbps = 1},
        {.addresses = {"a.example"},
         .obfuscation = NodeObfuscation{"salamander", "\"p: {,\n\xF0\x9F\x98\x80"},
         .up_mbps = 100,
         .down_mbps = 20},
    };
    // Each node is tried without direct hosts, then with a repeated name, the node's own sni and a
    // bare address.
    for (const NodeInfo& node : kNodes) {
        ProfileRequest request = request_for(node);
        EXPECT_EQ(check(write_profile(request)), "") << write_profile(request);
        request.direct_hosts = {"api.example", "node.example", "203.0.113.8", "api.example"};
        EXPECT_EQ(check(write_profile(request)), "") << write_profile(request);
    }
    EXPECT_EQ(check(write_idle_profile()), "");
    // Shows that check does report a bad profile: rules must be a list.
    EXPECT_NE(check("{\"rules\": 5}"), "");
}

TEST(CoreProfile, ReachesNodeAndServiceByTheirRealAddresses) {
    ProfileRequest request = request_for({.addresses = {"a.example", "203.0.113.7"}, .up_mbps = 9});
    request.address = 1;
    request.direct_hosts = {"api.example", "node.example", "203.0.113.8"};
    const std::string profile = write_profile(request);
    // The closing brackets pin the ends of the lists: both addresses are left out, node.example
    // appears once though it is sni and direct host, and the routing's rule comes last.
    EXPECT_THAT(profile,
                AllOf(HasSubstr(R"("server":"203.0.113.7")"),
                      HasSubstr(R"("localhost","a.example","node.example","api.example"])"),
                      HasSubstr(R"("rules":["DOMAIN,api.example,DIRECT",)"
                                R"("DOMAIN,node.example,DIRECT","DOMAIN-SUFFIX,lan,DIRECT")"),
                      HasSubstr(R"("IP-CIDR6,::/0,quillmont,no-resolve","MATCH,quillmont"])"),
                      HasSubstr(R"("down":"9 Mbps")"), Not(HasSubstr(R"("up":)"))));
}

}  // namespace
}  // namespace torvale
