#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/address.h"
#include "tailnet-node/records.h"
#include "tailnet-node/sealing.h"

namespace torvale::tailnet {

struct Neighbour {
    Machine machine;
    std::vector<IpAddress> addresses;
    std::vector<IpNetwork> routes;  // those that this machine accepts
    Seal seal;
    std::optional<SocketAddress> endpoint;  // absent: it has yet to speak
    uint64_t newest = 0;                    // the number of the packet that told the endpoint
    uint64_t received = 0;                  // bytes
    uint64_t sent = 0;
};

// The other machines, and which packets may go to and come from whom.
class Neighbours {
  public:
    explicit Neighbours(const Identity& identity) : identity_(identity) {}

    // What is known of those that stay is kept. There is no exit from then on.
    void update(const Netmap& netmap, bool accept_routes);

    // The one that carries packets for all that belongs to nobody; null: those are lost.
    void set_exit(Neighbour* exit) { exit_ = exit; }

    Neighbour* at(const IpAddress& address);          // the machine itself
    Neighbour* called(std::string_view name);         // by any name, id or address
    Neighbour* sender_of(Bytes packet);               // who says that a sealed packet is from him
    Neighbour* toward(const IpAddress& destination);  // for a packet; also who may send from there

    const std::vector<std::unique_ptr<Neighbour>>& all() const { return all_; }

  private:
    const Identity& identity_;
    std::vector<std::unique_ptr<Neighbour>> all_;  // by id
    std::unordered_map<IpAddress, Neighbour*> by_address_;
    std::unordered_map<uint64_t, Neighbour*> by_key_;
    std::multimap<int, std::pair<IpNetwork, Neighbour*>, std::greater<>>
        routes_;  // by prefix length
    Neighbour* exit_ = nullptr;
};

}  // namespace torvale::tailnet
