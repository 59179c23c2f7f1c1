#include "base/ip_range_set.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace torvale {
namespace {

IpRangeSet set_of(std::initializer_list<const char*> networks) {
    IpRanges ranges;
    for (const char* network : networks)
        ranges.add(*IpNetwork::parse(network));
    return IpRangeSet(std::move(ranges));
}

TEST(IpRangeSet, JoinsRangesThatOverlapOrTouch) {
    const IpRangeSet touching = set_of({"11.0.0.0/8", "10.1.2.3/8", "10.5.0.0/16"});
    ASSERT_EQ(touching.ranges().v4.size(), 1u);
    EXPECT_EQ(touching.ranges().v4[0], (IpRange<uint32_t>{0x0a000000, 0x0bffffff}));
    EXPECT_EQ(set_of({"0.0.0.0/0", "255.0.0.0/8", "1.2.3.4/32"}).ranges().v4.size(), 1u);
    EXPECT_EQ(set_of({"10.0.0.0/32", "10.0.0.2/32"}).ranges().v4.size(), 2u);
    EXPECT_EQ(set_of({"::/1", "8000::/1"}).ranges().v6.size(), 1u);
}

TEST(IpRangeSet, MatchesWhatItsNetworksContain) {
    std::mt19937 random(7);
    std::vector<IpNetwork> networks;
    IpRanges ranges;
    auto draw = [&](IpAddress::Family family) {
        IpAddress ip{family};
        for (size_t i = 0; i < ip.octets().size(); ++i)
            ip.bytes[i] = random() % 4 * 0x55;  // few values, so that networks meet
        return ip;
    };
    for (int i = 0; i < 60; ++i)
        for (auto family : {IpAddress::Family::V4, IpAddress::Family::V6}) {
            const int most = family == IpAddress::Family::V4 ? 32 : 128;
            networks.push_back({draw(family), static_cast<uint8_t>(5 + random() % (most - 4))});
            ranges.add(networks.back());
        }
    const IpRangeSet set(std::move(ranges));
    int inside = 0;
    for (int i = 0; i < 4000; ++i) {
        const IpAddress ip = draw(i % 2 ? IpAddress::Family::V4 : IpAddress::Family::V6);
        const bool expected =
            std::ranges::any_of(networks, [&](const IpNetwork& n) { return n.contains(ip); });
        ASSERT_EQ(set.matches(ip), expected) << ip.text();
        inside += expected;
    }
    EXPECT_GT(inside, 400);
    EXPECT_LT(inside, 3600);
    EXPECT_FALSE(IpRangeSet().matches(draw(IpAddress::Family::V4)));
}

}  // namespace
}  // namespace torvale
