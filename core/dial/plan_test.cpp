#include "dial/plan.h"

#include <gtest/gtest.h>

#include "dial/context.h"
#include "dial/refusal.h"

namespace torvale {
namespace {

using enum DialRefusal::Reason;

std::vector<IpAddress> parse_all(std::initializer_list<const char*> texts) {
    std::vector<IpAddress> addresses;
    for (const char* text : texts)
        addresses.push_back(*IpAddress::parse(text));
    return addresses;
}

TEST(DialPlan, KeepsWhatStrategyAndSettingsAllow) {
    const ResolvedAddresses both = {parse_all({"1.1.1.1", "2.2.2.2"}), parse_all({"2001::1"})};
    const ResolvedAddresses only_v4 = {both.v4, {}}, only_v6 = {{}, both.v6}, none;
    struct Case {
        const ResolvedAddresses& found;
        IpStrategy strategy;
        bool is_ipv6_enabled;
        std::string outcome;  // how many of each, and the first; or the refusal
    };
    const Case cases[] = {
        {both, IpStrategy::Dual, true, "2 1 1.1.1.1"},
        {both, IpStrategy::PreferIpv4, true, "2 1 1.1.1.1"},
        {both, IpStrategy::PreferIpv6, true, "2 1 2001::1"},
        {both, IpStrategy::PreferIpv6, false, "2 0 1.1.1.1"},
        {both, IpStrategy::Ipv4, true, "2 0 1.1.1.1"},
        {both, IpStrategy::Ipv6, true, "0 1 2001::1"},
        {only_v6, IpStrategy::Dual, true, "0 1 2001::1"},
        {only_v4, IpStrategy::PreferIpv6, true, "2 0 1.1.1.1"},
        {only_v6, IpStrategy::Dual, false, "IPv6 is disabled"},
        {only_v6, IpStrategy::Ipv4, false, "no IP found for host"},
        {only_v4, IpStrategy::Ipv6, true, "no IP found for host"},
        {only_v4, IpStrategy::Ipv6, false, "IPv6 is disabled"},
        {none, IpStrategy::Dual, false, "no IP found for host"},
    };
    for (const Case& c : cases) {
        const auto plan = plan_dial(c.found, "host", c.strategy, c.is_ipv6_enabled);
        EXPECT_EQ(plan ? std::to_string(plan->v4.size()) + " " + std::to_string(plan->v6.size()) +
                             " " + plan->first.text()
                       : plan.error().text(),
                  c.outcome);
    }
}

TEST(DialContext, RefusesCirclesAndBarredNodes) {
    const auto a = std::make_shared<const std::string>("a");
    const auto b = std::make_shared<const std::string>("b");
    const auto same_name = std::make_shared<const std::string>("a");
    DialContext top;
    top.barred_node = "x";
    const DialContext through_ab = *top.enter(a)->enter(b);
    EXPECT_EQ(through_ab.enter(a).error().text(), "dialer proxy loop through a");
    EXPECT_TRUE(through_ab.enter(same_name));
    EXPECT_TRUE(top.enter(b));

    const Error barred = through_ab.enter(std::make_shared<const std::string>("x")).error();
    EXPECT_EQ(barred.text(), "this connection may not go through x");
    EXPECT_FALSE(through_ab.refuse_barred("x"));
    EXPECT_TRUE(DialContext().refuse_barred(""));
}

TEST(DialRefusal, IsNoRefusedConnection) {
    const Error refused = Error::from_errno(ECONNREFUSED);
    const Error timed_out = ErrorKind::TimedOut;
    auto joined = [](std::vector<Error> errors) {
        auto cause = std::make_shared<JoinedDialError>();
        cause->errors = std::move(errors);
        return Error(ErrorKind::TimedOut, std::move(cause));
    };
    EXPECT_TRUE(is_connection_refused(refused.while_doing("connect")));
    EXPECT_TRUE(is_connection_refused(joined({timed_out, refused})));
    EXPECT_FALSE(is_connection_refused(joined({timed_out, timed_out})));

    const Error own = refuse_dial(Loopback, "1.2.3.4:5");
    EXPECT_EQ(own.kind, ErrorKind::ConnectionRefused);
    EXPECT_EQ(own.text(), "reject loopback connection to 1.2.3.4:5");
    EXPECT_FALSE(is_connection_refused(own.while_doing("dial")));
    EXPECT_EQ(refuse_dial(UdpUnsupported, "a").kind, ErrorKind::Unsupported);
    EXPECT_EQ(refuse_dial(TargetRefused, "its text").text(), "its text");
}

}  // namespace
}  // namespace torvale
