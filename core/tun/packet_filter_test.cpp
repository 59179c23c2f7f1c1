#include "tun/packet_filter.h"

#include <gtest/gtest.h>

#include "platform/testing.h"

namespace torvale {
namespace {

TEST(PacketFilter, TellsATableOfOthersFromMissingRights) {
    const bool is_allowed = testing::in_own_network([] {
        const auto first = PacketFilter::open("one", {});
        EXPECT_TRUE(first) << first.error().text();
        EXPECT_EQ(PacketFilter::open("one", {}).error().kind, ErrorKind::AlreadyExists);
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

}  // namespace
}  // namespace torvale
