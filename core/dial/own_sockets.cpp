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
    return hold(&OwnSockets::tcp_, own, {peer, std::move(way)});
}

std::shared_ptr<void> OwnSockets::hold(Connections OwnSockets::* in, const SocketAddress& own,
                                       Connection connection) {
    std::lock_guard lock(mutex_);
    (this->*in).emplace(own, connection);
    return at_the_end([self = shared_from_this(), in, own, connection = std::move(connection)] {
        std::lock_guard lock(self->mutex_);
        auto& connections = (*self).*in;
        const auto [first, last] = connections.equal_range(own);
        connections.erase(std::find_if(
            first, last, [&](const auto& entry) { return entry.second == connection; }));
    });
}

std::shared_ptr<void> OwnSockets::hold_udp(const SocketAddress& own, DialChain way) {
    std::shared_ptr<void> with_way;
    if (way)
        with_way = hold(&OwnSockets::udp_to_nodes_, without_address(own), {{}, std::move(way)});
    std::lock_guard lock(mutex_);
    udp_.insert(without_address(own));
    return at_the_end([self = shared_from_this(), held = without_address(own), with_way] {
        std::lock_guard lock(self->mutex_);
        self->udp_.erase(self->udp_.find(held));
    });
}

std::shared_ptr<void> OwnSockets::hold_udp_to_node(const SocketAddress& own,
                                                   const SocketAddress& server, DialChain way) {
    return hold(&OwnSockets::udp_to_nodes_, without_address(own),
                {SocketAddress{server.ip, 0}, std::move(way)});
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

DialChain OwnSockets::way_of_datagrams(const SocketAddress& source,
                                       const std::optional<SocketAddress>& destination) const {
    DialChain way;
    {
        std::lock_guard lock(mutex_);
        const auto [first, last] = udp_to_nodes_.equal_range(without_address(source));
        const auto found = std::find_if(first, last, [&](const auto& entry) {
            const auto& peer = entry.second.peer;
            return !destination || !peer || peer->ip == destination->ip;
        });
        if (found != last) way = found->second.way;
    }
    return way && is_own_address(source.ip) ? way : nullptr;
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
