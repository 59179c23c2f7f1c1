#include "dns/local_servers.h"

#include <gtest/gtest.h>

#include "dns/testing.h"

namespace torvale::dns {
namespace {

using namespace testing;
using namespace std::chrono_literals;

Record leads(const char* from, Type type, const char* to) {
    const std::string data = Name::parse(to)->wire();
    return {Name::parse(from).value(), type, kInternet, 60, {data.begin(), data.end()}};
}

TEST(LocalServers, KnowWhatTheCoreMayNeed) {
    LocalServers servers;
    const auto lets_pass = [&](const char* name, bool is_recursive = false) {
        Message query = query_for(name);
        query.recursion_desired = is_recursive;
        return servers.waits_for(query);
    };
    servers.follow({.authorities = {leads("example", Type::Ns, "ns.host.test"),
                                    leads("other", Type::Ns, "ns.other")}});
    EXPECT_FALSE(lets_pass(""));

    const auto wait = servers.begin({*Name::parse("WWW.example")}, ResolvePurpose::ProxyServer);
    servers.follow({.answers = {leads("www.example", Type::Cname, "a.cdn.net")}});
    for (const char* name :
         {"www.Example", "example", "", "ns.host.test", "host.test", "a.cdn.net"})
        EXPECT_TRUE(lets_pass(name) && lets_pass(name, true)) << name;
    for (const char* name : {"secret.example", "ns.other", "other", "b.cdn.net"})
        EXPECT_FALSE(lets_pass(name)) << name;
    EXPECT_EQ(servers.alias_of("a.cdn.net"), "www.example");

    // Without a node, nothing else gets out, and what the server needs may be among it.
    wait->begun -= 1min;
    EXPECT_TRUE(lets_pass("secret.example"));
    EXPECT_FALSE(lets_pass("secret.example", true));
}

}  // namespace
}  // namespace torvale::dns
