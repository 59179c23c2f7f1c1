#include "tun/bypass.h"

#include <gtest/gtest.h>
#include <net/if.h>

#include "async/race.h"
#include "async/runtime.h"
#include "platform/testing.h"

namespace torvale {
namespace {

using testing::shell;

TEST(Bypass, FindsAnotherWayOnceTheNetworkHasOne) {
    const bool is_allowed = testing::in_own_network([] {
        shell(
            "ip link add one type veth peer name two && ip link set one up && ip link set two up");
        shell("ip route add 192.0.2.0/24 dev one");
        Runtime().run([]() -> Task<> {
            const auto marks = std::make_shared<RoutingMarks>();
            const auto bypass = (co_await Bypass::start("device", marks)).value();
            const auto peer = IpAddress::parse("192.0.2.7");
            EXPECT_EQ(marks->interface_toward(peer).value(), if_nametoindex("one"));
            shell("ip route add 192.0.2.7 dev two");
            (void)co_await race(bypass->follow_network(), sleep(std::chrono::milliseconds(500)));
            EXPECT_EQ(marks->interface_toward(peer).value(), if_nametoindex("two"));
        }());
    });
    if (!is_allowed) GTEST_SKIP() << "needs a network of its own";
}

}  // namespace
}  // namespace torvale
