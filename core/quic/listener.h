#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "net/udp_socket.h"
#include "quic/connection.h"
#include "quic/connection_table.h"
#include "quic/disguise.h"
#include "quic/guard.h"
#include "quic/handshake.h"
#include "quic/options.h"

namespace torvale {

class TlsAcceptor;

namespace quic {

struct ServerOptions {
    std::shared_ptr<const TlsAcceptor> tls;  // made for QUIC
    TransportOptions transport;
    std::chrono::seconds handshake_limit{10};
    size_t most_unproven = 256;  // handshakes under way before clients must prove their address
    std::function<std::unique_ptr<Handshake>()> handshake;  // in place of `tls`; may be null
};

// A UDP port that takes QUIC connections. They run in `scope`, and outlive the listener's methods
// but not the listener. The ports of one server have a table in common.
class Listener {
  public:
    // With a disguise, every packet is hidden by it.
    Listener(std::unique_ptr<UdpSocket> socket, ServerOptions options, TaskScope scope,
             std::unique_ptr<Disguise> disguise = nullptr,
             std::shared_ptr<ConnectionTable> table = std::make_shared<ConnectionTable>());
    ~Listener();  // every connection closes with code 0

    // The next connection, its hands shaken. An error: the port is lost.
    Task<Result<std::shared_ptr<Connection>>> accept();

    // For connections that come from now on.
    void use(ServerOptions options);

    // From now on, before anything is answered. Null: everybody is welcome.
    void set_guard(std::unique_ptr<Guard> guard);
    std::shared_ptr<Port> port() const;  // for what else leaves from there

    SocketAddress local_address() const;

  private:
    class Hub;

    const Token token_;
    std::shared_ptr<Hub> hub_;
};

}  // namespace quic
}  // namespace torvale
