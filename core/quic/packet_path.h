#pragma once

#include <ngtcp2/ngtcp2.h>

#include <cstring>

#include "base/sockaddr.h"

namespace torvale::quic {

SocketAddress address_of(const ngtcp2_addr& raw);

// Between which addresses packets travel, in our form and the library's. Those of the last one that
// came are kept in both, as most others have the same.
class PacketPath {
  public:
    PacketPath() { ngtcp2_path_storage_zero(&leaving_); }

    ngtcp2_path arrival(const SocketAddress& local, const SocketAddress& peer) {
        if (local != local_ || peer != peer_ || !is_known_) remember(local, peer);
        return {{reinterpret_cast<sockaddr*>(&raw_local_), size_of(local)},
                {reinterpret_cast<sockaddr*>(&raw_peer_), size_of(peer)},
                nullptr};
    }
    const SocketAddress& local() const { return local_; }
    const SocketAddress& peer() const { return peer_; }

    // Where the library puts those of the packet that it writes.
    ngtcp2_path* leaving() { return &leaving_.path; }
    SocketAddress source() const { return read(leaving_.path.local, raw_local_, local_); }
    SocketAddress destination() const { return read(leaving_.path.remote, raw_peer_, peer_); }

  private:
    static socklen_t size_of(const SocketAddress& address) {
        return address.ip.is_v4() ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
    }
    static SocketAddress read(const ngtcp2_addr& raw, const sockaddr_storage& known_raw,
                              const SocketAddress& known) {
        return std::memcmp(raw.addr, &known_raw, raw.addrlen) == 0 ? known : address_of(raw);
    }
    void remember(const SocketAddress& local, const SocketAddress& peer);

    SocketAddress local_;
    SocketAddress peer_;
    sockaddr_storage raw_local_{};
    sockaddr_storage raw_peer_{};
    bool is_known_ = false;
    ngtcp2_path_storage leaving_;
};

}  // namespace torvale::quic
