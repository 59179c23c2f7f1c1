#include "quic/packet_path.h"

namespace torvale::quic {

// The library keeps addresses at any place in memory, and no longer than they are.
SocketAddress address_of(const ngtcp2_addr& raw) {
    sockaddr_storage address{};
    std::memcpy(&address, raw.addr, raw.addrlen);
    return *from_sockaddr(address);
}

void PacketPath::remember(const SocketAddress& local, const SocketAddress& peer) {
    local_ = local;
    peer_ = peer;
    to_sockaddr(local, raw_local_);
    to_sockaddr(peer, raw_peer_);
    is_known_ = true;
}

}  // namespace torvale::quic
