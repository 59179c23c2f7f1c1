#pragma once

#include <memory>
#include <vector>

#include "async/task_scope.h"
#include "dial/host_resolver.h"
#include "netstack/congestion.h"
#include "options/vpn_node.h"
#include "vpn/stack.h"

namespace torvale {

// What brings a session's packets to the node's server and back.
class PacketCarrier {
  public:
    virtual ~PacketCarrier() = default;

    // Carries what the stack sends and gets, until the tunnel is of no more use. Runs once.
    virtual Task<> carry(std::shared_ptr<VpnStack> stack) = 0;

    // The machine's network is another one now. True: the tunnel goes on over it.
    virtual bool follow_network() { return false; }

    // Somebody inside the tunnel doesn't answer, which may be the server's doing.
    virtual void doubt() {}
};

// The tunnel that all connections through a node share: a host of their own at its far side, and
// what carries that host's packets. The connections hold it, so that it lasts as long as they do.
class VpnSession {
  public:
    struct Settings {
        VpnStack::Settings stack;
        netstack::Congestion congestion = netstack::Congestion::Cubic;
        std::vector<PlainDnsServer> dns_servers;  // inside; none: names are resolved outside
        bool has_detour = false;                  // other nodes carry it
    };

    VpnSession(const Settings& settings, std::shared_ptr<PacketCarrier> carrier,
               const TaskScope& scope);
    ~VpnSession() { close(); }

    bool is_open() const { return !over_.is_cancelled(); }
    void close();

    VpnStack& stack() { return *stack_; }
    // Null when the session has ended: whatever led to the server is closed then.
    std::shared_ptr<PacketCarrier> carrier() const { return carrier_.lock(); }
    netstack::Congestion congestion() const { return congestion_; }
    bool has_detour() const { return has_detour_; }
    const std::shared_ptr<HostResolver>& resolver() const { return resolver_; }  // may be null

  private:
    const std::shared_ptr<VpnStack> stack_;
    const std::weak_ptr<PacketCarrier> carrier_;
    const netstack::Congestion congestion_;
    const bool has_detour_;
    const Token over_;
    std::shared_ptr<HostResolver> resolver_;
};

}  // namespace torvale
