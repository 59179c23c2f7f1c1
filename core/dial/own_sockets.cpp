#include "dial/own_sockets.h"

#include <algorithm>
#include <utility>

#include "dial/refusal.h"
#include "platform/machine.h"

namespace torvale {
namespace {

// Runs a function when the last copy goes.
template <class F>
std::shared_ptr<void> at_the_end(F function) {
    return {nullptr, [function = std::move(function)](void*) mutable { function(); }};
}

SocketAddress without_address(const SocketAddress& socket) {
    return {IpAddress{socket.ip.family}, socket.port};
}

}  // namespace

std::shared_ptr<void> OwnSockets::hold_tcp(SocketAddress own, std::optional<SocketAddress> peer,
                                           DialChain way) {
    own.scope_id = 0;
    if (peer) peer->scope_id = 0;
    const Connection connection{peer, std::move(way)};
    std::lock_guard lock(mutex_);
    tcp_.emplace(own, connection);
    return at_the_end([self = shared_from_this(), own, connection] {
        std::lock_guard lock(self->mutex_);
        const auto [first, last] = self->tcp_.equal_range(own);
        self->tcp_.erase(std::find_if(
            first, last, [&](const auto& entry) { return entry.second == connection; }));
    });
}

std::shared_ptr<void> OwnSockets::hold_udp(const SocketAddress& own) {
    std::lock_guard lock(mutex_);
    udp_.insert(without_address(own));
    return at_the_end([self = shared_from_this(), held = without_address(own)] {
        std::lock_guard lock(self->mutex_);
        self->udp_.erase(self->udp_.find(held));
    });
}

DialChain OwnSockets::way_of(SocketAddress source, std::optional<SocketAddress> destination) const {
    source.scope_id = 0;
    if (destination) destination->scope_id = 0;
    std::lock_guard lock(mutex_);
    const auto [first, last] = tcp_.equal_range(source);
    const auto found = std::find_if(first, last, [&](const auto& entry) {
        const auto& peer = entry.second.peer;
        return !destination || !peer || peer == destination;
    });
    return found == last ? nullptr : found->second.way;
}

Result<> OwnSockets::refuse_own_datagram(const SocketAddress& source) const {
    {
        std::lock_guard lock(mutex_);
        if (!udp_.contains(without_address(source))) return {};
    }
    if (!is_own_address(source.ip)) return {};
    return fail(refuse_dial(DialRefusal::Reason::Loopback, source.text()));
}

}  // namespace torvale
