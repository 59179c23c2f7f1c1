#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "base/address.h"
#include "base/error.h"

namespace torvale {

// The sockets through which the core itself reaches destinations directly. What comes back into the
// core from one of them, through the captured network or one of its listeners, would be relayed in
// a circle: whoever takes connections or datagrams asks here first. Usable from any thread, because
// connections end on whichever loop they have moved to.
class OwnSockets : public std::enable_shared_from_this<OwnSockets> {
  public:
    // Keep the result for as long as the socket is open.
    std::shared_ptr<void> hold_tcp(SocketAddress own, std::optional<SocketAddress> peer);
    std::shared_ptr<void> hold_udp(uint16_t port);

    // Refuses a connection that `source` made to `destination`, or to an unknown one, when it is
    // one of the core's own.
    Result<> refuse_own(SocketAddress source, std::optional<SocketAddress> destination) const;

    // The same for a datagram. Another machine may use the port of one of the core's sockets.
    Result<> refuse_own_datagram(const SocketAddress& source) const;

    bool has_udp_port(uint16_t port) const;

  private:
    using Peer = std::optional<SocketAddress>;  // absent: any

    mutable std::mutex mutex_;
    std::unordered_multimap<SocketAddress, Peer> tcp_;  // by the core's side
    std::unordered_multiset<uint16_t> udp_ports_;
};

}  // namespace torvale
