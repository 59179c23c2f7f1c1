#include "tunnel/udp_session.h"

#include <utility>

namespace torvale {

UdpNatKey::UdpNatKey(const UdpClient& client, Address to)
    : association(client.association ? client.association->id : 0),
      source(client.association ? SocketAddress() : client.source),
      inbound_address(client.inbound_address),
      destination(std::move(to)) {}

void QuicSearch::read(Bytes datagram) {
    if (is_over) return;
    SniffedName found = hello.add(datagram);
    if (std::holds_alternative<NeedMore>(found)) return;
    if (auto* named = std::get_if<std::string>(&found)) name = std::move(*named);
    is_over = true;
    over.wake_all();
}

size_t UdpNatTable::Hash::operator()(const UdpNatKey& key) const {
    const size_t from = std::hash<SocketAddress>{}(key.source) + key.association;
    return from * 31 + std::hash<Address>{}(key.destination);
}

UdpSession* UdpNatTable::find(const UdpNatKey& key) const {
    const auto found = by_key_.find(key);
    return found == by_key_.end() ? nullptr : found->second;
}

UdpSession* UdpNatTable::longest_silent(bool of_device) const {
    const auto& flows = by_use_[of_device];
    return flows.empty() ? nullptr : flows.front().get();
}

UdpSession* UdpNatTable::longest_silent() const {
    UdpSession *const own = longest_silent(true), *const other = longest_silent(false);
    if (!own || !other) return own ? own : other;
    return own->used < other->used ? own : other;
}

void UdpNatTable::add(std::shared_ptr<UdpSession> session) {
    UdpSession& added = *session;
    by_key_.emplace(added.key, &added);
    added.used = Clock::now();
    auto& flows = by_use_[added.is_of_device];
    added.place = flows.insert(flows.end(), std::move(session));
}

void UdpNatTable::touch(UdpSession& session) {
    session.used = Clock::now();
    auto& flows = by_use_[session.is_of_device];
    flows.splice(flows.end(), flows, session.place);
}

std::shared_ptr<UdpSession> UdpNatTable::take(UdpSession& session) {
    auto taken = std::move(*session.place);
    by_use_[session.is_of_device].erase(session.place);
    by_key_.erase(session.key);
    return taken;
}

}  // namespace torvale
