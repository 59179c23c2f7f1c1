#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "base/address.h"
#include "base/error.h"
#include "dial/chain.h"

namespace torvale {

// The sockets through which the core itself reaches destinations, or the servers of nodes. What
// comes back into the core from one of them, through the captured network or one of its listeners,
// could be relayed in a circle: whoever dials for it asks here first. Usable from any thread,
// because connections end on whichever loop they have moved to.
class OwnSockets : public std::enable_shared_from_this<OwnSockets> {
  public:
    // Keep the result for as long as the socket is open. `way` is how its bytes leave the machine.
    std::shared_ptr<void> hold_tcp(SocketAddress own, std::optional<SocketAddress> peer,
                                   DialChain way);
    // `own` may be any of the machine's. The way is absent for what comes from elsewhere.
    std::shared_ptr<void> hold_udp(const SocketAddress& own, DialChain way = nullptr);
    std::shared_ptr<void> hold_udp_to_node(const SocketAddress& own, const SocketAddress& server,
                                           DialChain way);

    // The way of the connection that `source` has made to `destination`, or to an unknown one.
    // Null: it is none of the core's own.
    DialChain way_of(SocketAddress source, std::optional<SocketAddress> destination) const;

    // The same for what comes in datagrams. Another machine may use the port of one of the core's
    // sockets. Those that aren't for a node have no way, and are refused.
    DialChain way_of_datagrams(const SocketAddress& source,
                               const std::optional<SocketAddress>& destination) const;
    Result<> refuse_own_datagram(const SocketAddress& source) const;

  private:
    struct Connection {
        std::optional<SocketAddress> peer;  // absent: any
        DialChain way;

        bool operator==(const Connection&) const = default;
    };

    using Connections = std::unordered_multimap<SocketAddress, Connection>;  // by the core's side

    std::shared_ptr<void> hold(Connections OwnSockets::* in, const SocketAddress& own,
                               Connection connection);

    mutable std::mutex mutex_;
    Connections tcp_;

    // Both without the address but for its family.
    std::unordered_multiset<SocketAddress> udp_;
    Connections udp_to_nodes_;  // any port of the server: nodes go from one to the other
};

}  // namespace torvale
