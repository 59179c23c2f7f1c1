#include "tun/route_prefixes.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace torvale {
namespace {

std::vector<IpNetwork> networks(std::string_view texts) {
    std::vector<IpNetwork> networks;
    for (const std::string_view text : Split(texts, ' '))
        if (!text.empty()) networks.push_back(*IpNetwork::parse(text));
    return networks;
}

TEST(RoutePrefixes, LeaveOutWhatIsExcluded) {
    constexpr auto V4 = IpAddress::Family::V4, V6 = IpAddress::Family::V6;
    const struct {
        IpAddress::Family family;
        const char* include;
        const char* exclude;
        const char* left;
    } kCases[] = {
        {V4, "", "fc00::/7", "0.0.0.0/0"},
        {V6, "10.0.0.0/8", "10.0.0.0/8", "::/0"},
        {V4, "10.1.2.3/8", "", "10.0.0.0/8"},
        {V4, "10.0.0.0/8", "10.1.0.0/16",
         "10.0.0.0/16 10.2.0.0/15 10.4.0.0/14 10.8.0.0/13 10.16.0.0/12 10.32.0.0/11 10.64.0.0/10 "
         "10.128.0.0/9"},
        {V4, "", "192.168.0.0/16",
         "0.0.0.0/1 128.0.0.0/2 192.0.0.0/9 192.128.0.0/11 192.160.0.0/13 192.169.0.0/16 "
         "192.170.0.0/15 192.172.0.0/14 192.176.0.0/12 192.192.0.0/10 193.0.0.0/8 194.0.0.0/7 "
         "196.0.0.0/6 200.0.0.0/5 208.0.0.0/4 224.0.0.0/3"},
        {V4, "10.0.0.0/9 10.64.0.0/10", "10.128.0.0/9", "10.0.0.0/9"},
        {V4, "10.0.0.0/8", "0.0.0.0/0", ""},
        {V4, "", "0.0.0.0/1", "128.0.0.0/1"},
        {V6, "", "::/1 ffff::/16",
         "8000::/2 c000::/3 e000::/4 f000::/5 f800::/6 fc00::/7 fe00::/8 ff00::/9 ff80::/10 "
         "ffc0::/11 ffe0::/12 fff0::/13 fff8::/14 fffc::/15 fffe::/16"},
    };
    for (const auto& c : kCases)
        EXPECT_EQ(route_prefixes(c.family, networks(c.include), networks(c.exclude)),
                  networks(c.left))
            << c.include << " without " << c.exclude;
}

}  // namespace
}  // namespace torvale
