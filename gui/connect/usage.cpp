/*
 * Estimates what is left of an account's traffic between two reports of the service. An allowance
 * is read from JSON, traffic is charged to a separate tally, and the remainder and the notice are
 * worked out from both, so the allowance itself stays unchanged.
 */
#include "connect/usage.h"

#include <algorithm>
#include <cmath>

namespace torvale {

std::optional<Allowance> Allowance::read(const json::Value& bootstrap) {
    const json::Value* traffic = bootstrap.find("traffic");
    const json::Value* free = traffic ? traffic->find("free") : nullptr;
    const json::Value* vip = traffic ? traffic->find("vip") : nullptr;
    if (!free || !vip) return {};
    const auto* daily = free->find<int64_t>("daily_bytes");
    const auto* used = free->find<int64_t>("used_bytes");
    const auto* available = vip->find<int64_t>("available_bytes");
    const auto* debt = vip->find<int64_t>("debt_bytes");
    if (!daily || !used || !available || !debt) return {};
    // Used 12 of 10 gives 0, not -2, and a negative use counts as none. This serves only if the
    // answer has no remaining_bytes.
    const int64_t rest = *used >= *daily ? 0 : *daily - std::max<int64_t>(*used, 0);
    const auto* remaining = free->find<int64_t>("remaining_bytes");
    const auto* time = free->find<std::string>("resets_at");
    return Allowance{.free = remaining ? *remaining : rest,
                     .free_resets_at = time ? *time : "",
                     .vip = *available,
                     .vip_debt = *debt};
}

void Usage::charge(uint64_t bytes, const NodeInfo& node, const Allowance& allowance) {
    double cost = double(bytes) * node.charge();
    if (node.tier == NodeTier::Vip) {
        vip += cost;
        return;
    }
    auto take = [&](double& used, int64_t most) {
        // Takes what still fits, and nothing once `used` has passed `most`. With 100 free and 50
        // VIP, 60 bytes at rate 2 cost 120: 100 come from free, 20 from VIP.
        const double taken = std::clamp(double(most) - used, 0.0, cost);
        used += taken;
        cost -= taken;
        return taken > 0;
    };
    take(free, allowance.free);
    if (allowance.vip_debt <= 0 && take(vip, allowance.vip)) free_node_took_vip = true;
    // What neither could cover is put on free, which may thus exceed the allowance; left_of()
    // stops at 0.
    free += cost;
}

Allowance Usage::left_of(const Allowance& allowance) const {
    Allowance left = allowance;
    left.free = std::max<int64_t>(0, left.free - std::llround(free));
    left.vip = std::max<int64_t>(0, left.vip - std::llround(vip));
    return left;
}

TrafficNotice find_notice(const NodeInfo* node, const Usage& usage, const Allowance& allowance) {
    const Allowance left = usage.left_of(allowance);
    if (left.vip_debt > 0) return TrafficNotice::Debt;
    // Holds as soon as free is used up, before any VIP byte is taken.
    const bool takes_vip = node && node->tier == NodeTier::Free && node->charge() > 0 &&
                           left.free == 0 && left.vip > 0;
    return usage.free_node_took_vip || takes_vip ? TrafficNotice::UsingVip : TrafficNotice::None;
}

}  // namespace torvale
