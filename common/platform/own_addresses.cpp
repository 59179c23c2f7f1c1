/*
 * Remembers which addresses are the machine's own until the kernel tells of a change. Each call
 * drains the notices before it looks into the map. While they can't be opened, `changed_` is
 * renewed on every call, so nothing is reused.
 */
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
    if (const auto known = known_.find(ip); known != known_.end()) return known->second;
    const std::optional<bool> found = find_own_address(ip);
    // A failed look-up isn't kept: the caller gets false, and the next call asks again.
    if (found) known_.emplace(ip, *found);
    return found.value_or(false);
}

}  // namespace torvale
