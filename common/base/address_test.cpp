/*
 * Checks how IP addresses and networks are read, written and matched, which ranges count as local
 * or as one host's own, when text is a literal and when a name, and that socket addresses survive
 * conversion to the system's form and back. Most tests walk a table that pairs input with its
 * result. The range tests pick addresses just inside and just outside a boundary, so a mask that
 * is off by one bit shows.
 */
#include "base/address.h"

#include <gtest/gtest.h>

#include "base/sockaddr.h"

namespace torvale {
namespace {

TEST(IpAddress, ReadsAndWritesTheUsualForms) {
    struct Case {
        const char* text;
        const char* written;  // null: not an address
    };
    // Of two equal runs of zeros the first is shortened, a lone zero group stays, and a mapped
    // address is written as IPv4. The last row has 49 characters, more than the parser's buffer
    // holds, and must be refused before it is copied.
    const Case cases[] = {
        {"10.0.0.1", "10.0.0.1"},
        {"255.255.255.255", "255.255.255.255"},
        {"::", "::"},
        {"::1", "::1"},
        {"1::", "1::"},
        {"2001:DB8:0:0:1:0:0:1", "2001:db8::1:0:0:1"},
        {"2001:0db8:0:1:1:1:1:1", "2001:db8:0:1:1:1:1:1"},
        {"1:0:0:2:0:0:0:3", "1:0:0:2::3"},
        {"::ffff:10.0.0.1", "10.0.0.1"},
        {"::ffff:a00:1", "10.0.0.1"},
        {"::1.2.3.4", "::102:304"},
        {"", nullptr},
        {"1.2.3", nullptr},
        {"01.2.3.4", nullptr},
        {"1.2.3.4 ", nullptr},
        {"1.2.3.256", nullptr},
        {"[::1]", nullptr},
        {"fe80::1%eth0", nullptr},
        {"1:2:3:4:5:6:7:8:9", nullptr},
        {"1111:2222:3333:4444:5555:6666:7777:8888:9999:aaaa", nullptr},
    };
    for (const Case& c : cases) {
        auto ip = IpAddress::parse(c.text);
        ASSERT_EQ(ip.has_value(), c.written != nullptr) << c.text;
        if (ip) EXPECT_EQ(ip->text(), c.written);
    }
    // The view has 8 characters: the seven of the address and a zero byte, which must not pass for
    // the end of the text.
    EXPECT_FALSE(IpAddress::parse(std::string_view("1.2.3.4\0", 8)));
}

TEST(IpNetwork, ContainsTheAddressesOfItsPrefix) {
    struct Case {
        const char* network;
        const char* inside;
        const char* outside;
    };
    const Case cases[] = {
        {"10.1.2.3/8", "10.255.0.0", "11.0.0.0"},
        {"192.168.4.0/22", "192.168.7.255", "192.168.8.0"},
        {"1.2.3.4/32", "1.2.3.4", "1.2.3.5"},
        {"0.0.0.0/0", "255.0.0.1", "::1"},
        {"fe80::/10", "febf::1", "fec0::"},
        {"::1/128", "::1", "::2"},
        {"::ffff:10.0.0.0/104", "10.9.9.9", "11.0.0.0"},
    };
    for (const Case& c : cases) {
        auto network = IpNetwork::parse(c.network);
        ASSERT_TRUE(network) << c.network;
        EXPECT_TRUE(network->contains(*IpAddress::parse(c.inside))) << c.network;
        EXPECT_FALSE(network->contains(*IpAddress::parse(c.outside))) << c.network;
    }
    EXPECT_EQ(IpNetwork::parse("10.1.2.3/8")->text(), "10.1.2.3/8");
    for (const char* wrong : {"10.0.0.0", "10.0.0.0/", "10.0.0.0/33", "10.0.0.0/-1", "10.0.0.0/+8",
                              "10.0.0.0/8 ", "::/129", "/8", "a/8", "10.0.0.0/8/8"})
        EXPECT_FALSE(IpNetwork::parse(wrong)) << wrong;
}

TEST(IpAddress, TellsLocalNetworksFromTheInternet) {
    for (const char* local : {"0.0.0.0", "10.0.0.1", "127.1.2.3", "169.254.0.9", "172.16.0.1",
                              "172.31.255.255", "192.168.9.9", "224.0.0.1", "239.255.255.250",
                              "::", "::1", "fc00::1", "fdff::", "fe80::1", "febf::", "ff02::fb"})
        EXPECT_TRUE(IpAddress::parse(local)->is_local_network()) << local;
    for (const char* outside :
         {"0.0.0.1", "9.255.255.255", "11.0.0.0", "100.64.0.1", "172.15.0.1", "172.32.0.1",
          "192.167.0.1", "223.255.255.255", "240.0.0.1", "255.255.255.255", "::2", "100::1",
          "fbff::", "fec0::", "2001:db8::1"})
        EXPECT_FALSE(IpAddress::parse(outside)->is_local_network()) << outside;

    for (const char* shared : {"0.0.0.0", "127.1.2.3", "169.254.0.9", "224.0.0.1",
                               "255.255.255.255", "::", "::1", "fe80::1", "febf::", "ff02::fb"})
        EXPECT_FALSE(IpAddress::parse(shared)->is_of_one_host()) << shared;
    for (const char* own : {"0.0.0.1", "10.0.0.1", "192.168.9.9", "169.253.0.1", "240.0.0.1", "::2",
                            "fc00::1", "fec0::", "2001:db8::1"})
        EXPECT_TRUE(IpAddress::parse(own)->is_of_one_host()) << own;
}

TEST(Address, KnowsLiteralsFromNames) {
    EXPECT_EQ(Address::from_host_port("[::1]", 80),
              Address(SocketAddress{*IpAddress::parse("::1"), 80}));
    EXPECT_EQ(Address::from_host_port("::ffff:1.2.3.4", 80).text(), "1.2.3.4:80");
    // The brackets return in front of a port, to keep its colon apart from those of the address;
    // host_text needs none.
    EXPECT_EQ(Address::from_host_port("::1", 80).text(), "[::1]:80");
    EXPECT_EQ(Address::from_host_port("a.b", 80).text(), "a.b:80");
    EXPECT_EQ(Address::from_host_port("::1", 80).host_text(), "::1");
    // What is no literal stays a name exactly as given, with its brackets, capital letter, final
    // dot or zone. "[]" leaves an empty literal, which does not parse.
    for (const char* name : {"[Name.]", "fe80::1%eth0", "", "[", "[]"})
        EXPECT_EQ(Address::from_host_port(name, 80), Address(DomainAddress{name, 80}));
}

TEST(SocketAddress, SurvivesTheWayThroughTheSystem) {
    sockaddr_storage raw;
    // The second address carries scope 7, which has to come back as well.
    for (SocketAddress address : {SocketAddress{*IpAddress::parse("10.0.0.1"), 443},
                                  SocketAddress{*IpAddress::parse("fe80::1"), 53, 7}}) {
        to_sockaddr(address, raw);
        EXPECT_EQ(from_sockaddr(raw), address);
        // Asked for AF_INET6, even the IPv4 address must fill the 28 bytes of a sockaddr_in6, and
        // still read back as the IPv4 address it was.
        EXPECT_EQ(to_sockaddr(address, raw, AF_INET6), 28u);
        EXPECT_EQ(raw.ss_family, AF_INET6);
        EXPECT_EQ(from_sockaddr(raw), address);
    }
    // A family that is neither IPv4 nor IPv6 must give no address.
    raw.ss_family = AF_UNIX;
    EXPECT_FALSE(from_sockaddr(raw));
}

}  // namespace
}  // namespace torvale
