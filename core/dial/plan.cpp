#include "dial/plan.h"

#include "dial/refusal.h"

namespace torvale {

Result<> refuse_disabled_ipv6(IpStrategy strategy, bool is_ipv6_enabled) {
    if (strategy != IpStrategy::Ipv6 || is_ipv6_enabled) return {};
    return fail(refuse_dial(DialRefusal::Reason::Ipv6Disabled));
}

Result<DialPlan> plan_dial(const ResolvedAddresses& found, std::string_view host,
                           IpStrategy strategy, bool is_ipv6_enabled) {
    TRY(refuse_disabled_ipv6(strategy, is_ipv6_enabled));
    DialPlan plan;
    if (strategy != IpStrategy::Ipv6) plan.v4 = found.v4;
    if (strategy != IpStrategy::Ipv4 && is_ipv6_enabled) plan.v6 = found.v6;
    if (plan.v4.empty() && plan.v6.empty()) {
        const bool is_ipv6_missing = strategy != IpStrategy::Ipv4 && !found.v6.empty();
        return fail(is_ipv6_missing
                        ? refuse_dial(DialRefusal::Reason::Ipv6Disabled)
                        : refuse_dial(DialRefusal::Reason::IpNotFound, std::string(host)));
    }
    const bool prefers_v6 = strategy == IpStrategy::PreferIpv6 && !plan.v6.empty();
    plan.first = plan.v4.empty() || prefers_v6 ? plan.v6.front() : plan.v4.front();
    return plan;
}

}  // namespace torvale
