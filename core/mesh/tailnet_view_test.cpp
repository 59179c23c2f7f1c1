#include "mesh/tailnet_view.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace torvale::mesh {
namespace {

using ::testing::ElementsAre;

constexpr const char* kDigest = R"({
    "state": "Running", "tailnet": "corp", "news": {"later": [1]},
    "self": {"dns_name": "laptop.corp.example.", "addrs": ["100.64.0.1"]},
    "peers": [
        {"name": "nas", "dns_name": "NAS.corp.example.", "addrs": ["::ffff:100.64.0.2"],
         "routes": ["10.1.0.0/16", "0.0.0.0/0", "nonsense", "192.168.1.0/24", "::ffff:10.0.0.0/90"]},
        {"dns_name": "box.other.", "addrs": ["100.64.0.3"],
         "routes": ["10.1.2.0/24", "::ffff:10.0.0.0/104", "100.64.0.0/10"]}],
    "dns": {"search": ["corp.example", "elsewhere"], "local": ["Corp.Example."],
            "forward": ["a.b.example", "corp.example"], "extra": [{"name": "wiki.test"}]}
})";

TailnetTables tables_of(const std::string& digest, const char* own = "192.168.0.0/16") {
    const IpNetwork own_networks[] = {*IpNetwork::parse(own), *IpNetwork::parse("100.64.0.1/32")};
    return {json::read<Digest>(digest).value(), own_networks};
}

TEST(TailnetTables, TellWhatIsTheTailnets) {
    const TailnetTables tables = tables_of(kDigest);
    EXPECT_THAT(tables.suffixes(), ElementsAre("a.b.example", "corp.example"));
    for (const char* name : {"corp.example", "x.corp.example", "box.other", "wiki.test"})
        EXPECT_TRUE(tables.has_name(name)) << name;
    for (const char* name : {"example", "b.example", "notcorp.example", "x.box.other", ""})
        EXPECT_FALSE(tables.has_name(name)) << name;
    EXPECT_THAT(tables.search_names("NAS"), ElementsAre("nas.corp.example"));
    EXPECT_TRUE(tables.search_names("nas.corp").empty());

    const auto peer = [&](const char* ip) {
        const auto* found = tables.peer_of(*IpAddress::parse(ip));
        return found ? *found : "";
    };
    EXPECT_EQ(peer("100.64.0.2"), "nas");
    EXPECT_EQ(peer("100.64.0.1"), "");  // this machine
    EXPECT_EQ(peer("100.70.0.1"), "box.other.");
    EXPECT_EQ(peer("10.1.2.3"), "box.other.");  // the narrower network
    EXPECT_EQ(peer("10.1.3.3"), "nas");
    EXPECT_EQ(peer("10.2.0.1"), "box.other.");
    EXPECT_EQ(peer("192.168.1.9"), "");  // at home
    EXPECT_EQ(peer("8.8.8.8"), "");
    EXPECT_EQ(tables.router_of(*IpAddress::parse("8.8.8.8")), nullptr);
    ASSERT_EQ(tables.overlaps().size(), 1);
    EXPECT_EQ(tables.overlaps()[0].route, "192.168.1.0/24 of nas");
    EXPECT_EQ(tables.overlaps()[0].own_network, "192.168.0.0/16");
}

TEST(TailnetTables, AreEmptyUntilTheMachineIsIn) {
    for (const char* digest :
         {R"({"state": "Running", "self": null, "dns": {"local": ["a"]}})",
          R"({"state": "Starting", "self": {}, "dns": {"local": ["a"]}})", R"(["Running"])"})
        EXPECT_FALSE(tables_of(digest).has_name("a")) << digest;
    for (const char* digest : {R"({"peers": [{"name": null}]})", R"({"peers": [], "peers": []})",
                               R"({"state": "Running"} {})", R"({"self": {"addrs": ["nas"]}})"})
        EXPECT_FALSE(json::read<Digest>(digest)) << digest;
}

}  // namespace
}  // namespace torvale::mesh
