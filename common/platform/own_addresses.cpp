#include "platform/own_addresses.h"

#include <utility>

#include "platform/machine.h"
#include "platform/network_notices.h"

namespace torvale {

bool OwnAddresses::contains(const IpAddress& ip) {
    constexpr size_t kMostKnown = 1000;
    constexpr std::chrono::seconds kSettling{1};
    if (ip.is_loopback()) return true;
    const auto now = std::chrono::steady_clock::now();
    if (!notices_) {
        if (auto opened = open_network_notices()) notices_ = std::move(*opened);
        changed_ = now;
    }
    if (notices_ && take_network_notices(notices_.get())) changed_ = now;
    // The kernel tells of an address that goes just before it has gone.
    if (now - changed_ < kSettling || known_.size() >= kMostKnown) known_.clear();
    const auto [answer, is_new] = known_.try_emplace(ip);
    if (is_new) answer->second = is_own_address(ip);
    return answer->second;
}

}  // namespace torvale
