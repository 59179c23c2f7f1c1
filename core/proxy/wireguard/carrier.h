#pragma once

#include <array>
#include <chrono>
#include <memory>

#include "async/sync.h"
#include "dial/dial.h"
#include "proxy/wireguard/engine.h"
#include "vpn/session.h"

namespace torvale::wireguard {

// What peers are told as the time must only ever grow for one key, whatever happens to the clock:
// also beyond what the tunnels before have told them, which count on by themselves.
std::chrono::system_clock::time_point growing_wall_time();

// Brings a tunnel's packets to its peers, over sockets of its own or through another node. When
// the machine's network changes or a socket fails, it opens new ones and the tunnel goes on.
class Carrier final : public PacketCarrier {
  public:
    // Fails when a peer's name can't be looked up or no socket is to be had.
    static Task<Result<std::shared_ptr<Carrier>>> open(std::shared_ptr<const VpnSettings> settings,
                                                       NodeDialSettings dial, DialContext context);

    Task<> carry(std::shared_ptr<VpnStack> stack) override;
    bool follow_network() override;
    void doubt() override;

    bool has_detour() const { return has_detour_; }

    // A newer profile is in force, and looks names up from now on.
    void serve(DialContext context);

  private:
    struct Port {
        std::unique_ptr<PacketSession> socket;
        Mutex sending;
    };
    using Ports = std::array<std::shared_ptr<Port>, 2>;  // for each family; one may serve both

    Carrier(std::shared_ptr<const VpnSettings> settings, NodeDialSettings dial,
            DialContext context);

    Task<Result<std::vector<SocketAddress>>> find_peers() const;
    Task<Result<Ports>> open_ports(std::vector<SocketAddress> peers);
    Task<Result<>> move();

    Task<> receive(std::shared_ptr<VpnStack> stack);
    Task<> receive_from(std::shared_ptr<Port> port, VpnStack* stack);
    Task<> receive_from_all(Ports ports, VpnStack* stack);
    Task<> send_packets(std::shared_ptr<VpnStack> stack);
    Task<> keep_time();
    Task<> watch_use(std::shared_ptr<VpnStack> stack);
    Task<> refresh_peers(std::shared_ptr<VpnStack> stack);
    Task<> flush();
    Task<> send_through(std::shared_ptr<Port> port, DatagramBatch datagrams);
    Task<> network_changed();

    const std::shared_ptr<const VpnSettings> settings_;
    const NodeDialSettings dial_;
    DialContext context_;
    bool has_detour_ = false;
    Engine engine_;
    std::vector<SocketAddress> peers_;  // as their names were looked up last
    Ports ports_;
    Clock::time_point way_asked_ = Clock::now();
    WaitList packets_sent_;
    WaitList network_changed_;
    bool must_move_ = false;
    WaitList deadline_changed_;
    Clock::time_point sleeps_until_;
};

}  // namespace torvale::wireguard
