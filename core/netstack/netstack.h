#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/address.h"
#include "base/clock.h"
#include "netstack/congestion.h"
#include "netstack/icmp.h"
#include "netstack/ip.h"
#include "netstack/link.h"
#include "netstack/tcp_socket.h"
#include "netstack/udp.h"

namespace torvale::netstack {

struct Settings {
    size_t mtu = 1500;
    LinkAbilities link = {};
    Congestion congestion = Congestion::Cubic;
    size_t most_connections = 16384;
};

// Who owns a stack hears from it here, always from inside `receive` or `serve`,
// except `has_work`.
class Host {
  public:
    virtual ~Host() = default;

    enum class Admission : uint8_t { Accept, Refuse, Ignore };
    virtual Admission admit(const SocketAddress& source, const SocketAddress& destination) = 0;

    virtual void accepted(TcpSocket socket) = 0;
    virtual void received(const UdpPacket& datagrams) = 0;

    // `answer_echo` answers one, now or later.
    virtual void received_echo_request(const IpPacket& request) = 0;

    // A socket was used: call `serve` soon. Comes once until then.
    virtual void has_work() = 0;
};

// A TCP/IP host that is only bytes and time: packets and the time go in,
// packets, connections and datagrams come out. It answers for every address
// that packets are sent to, so it can stand for the whole internet or for one
// host in a tunnel. All of it belongs to one thread, and equal inputs have
// equal outputs but for the keys, which are random unless `seed` says
// otherwise.
class Netstack {
  public:
    Netstack(Settings settings, Link& link, Host& host, std::optional<uint64_t> seed = {});
    ~Netstack();  // sockets that are left fail

    // One packet from the link, large ones whole. What it causes leaves with the
    // next `serve`: call that after each burst.
    void receive(Bytes packet, Offload offload, Clock::time_point now);

    // The same for a packet in a buffer, which the stack may keep.
    void receive(Buffer& packet, Offload offload, Clock::time_point now);

    // Sends what is due. Returns when it must be called again, work and packets
    // aside.
    std::optional<Clock::time_point> serve(Clock::time_point now);

    Result<TcpSocket> connect(const SocketAddress& source, const SocketAddress& destination,
                              Clock::time_point now, Congestion congestion);
    bool has_connection(const SocketAddress& own, const SocketAddress& peer) const;

    // Resets every connection, and tells the peers.
    void reset_all();

    size_t connections() const;

    struct Refused {
        uint64_t packets = 0;      // that nobody can use
        uint64_t connections = 0;  // that there was no room for
    };
    const Refused& refused() const;

  private:
    class Core;
    std::unique_ptr<Core> core_;
};

}  // namespace torvale::netstack
