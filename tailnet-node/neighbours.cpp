#include "tailnet-node/neighbours.h"

#include <algorithm>
#include <utility>

#include "base/domain_name.h"
#include "base/hex.h"
#include "base/host_port.h"

namespace torvale::tailnet {

void Neighbours::update(const Netmap& netmap, bool accept_routes) {
    auto before = std::exchange(all_, {});
    by_address_.clear();
    by_key_.clear();
    routes_.clear();
    exit_ = nullptr;
    for (const Machine& machine : netmap.peers) {
        const auto known = std::ranges::find_if(before, [&](const auto& neighbour) {
            return neighbour && neighbour->machine.key == machine.key;
        });
        std::unique_ptr<Neighbour> neighbour;
        if (known != before.end()) {
            neighbour = std::move(*known);
        } else {
            Key key;
            const auto seal =
                from_hex(machine.key, key) ? Seal::between(identity_, key) : std::nullopt;
            if (!seal) continue;
            neighbour.reset(new Neighbour{.seal = *seal});
        }
        if (neighbour->machine.endpoint != machine.endpoint) {
            neighbour->endpoint = parse_socket_address(machine.endpoint);
            neighbour->newest = 0;
        }
        neighbour->machine = machine;
        neighbour->addresses.clear();
        neighbour->routes.clear();
        for (const std::string& text : machine.addresses)
            if (const auto address = IpAddress::parse(text))
                neighbour->addresses.push_back(*address);
        for (const std::string& text : machine.routes)
            if (const auto route = IpNetwork::parse(text); route && accept_routes)
                neighbour->routes.push_back(*route);
        all_.push_back(std::move(neighbour));
    }
    std::ranges::sort(all_, {}, [](const auto& neighbour) { return neighbour->machine.id; });
    for (const auto& neighbour : all_) {
        Key key;
        from_hex(neighbour->machine.key, key);
        by_key_[Seal::sender_name(key)] = neighbour.get();
        for (const IpAddress& address : neighbour->addresses)
            by_address_[address] = neighbour.get();
        for (const IpNetwork& route : neighbour->routes)
            routes_.emplace(route.prefix_length, std::pair(route, neighbour.get()));
    }
}

Neighbour* Neighbours::at(const IpAddress& address) {
    const auto found = by_address_.find(address);
    return found == by_address_.end() ? nullptr : found->second;
}

Neighbour* Neighbours::called(std::string_view name) {
    if (const auto address = IpAddress::parse(name)) return at(*address);
    const std::string wanted = normalize_domain_name(name);
    for (const auto& neighbour : all_) {
        const Machine& machine = neighbour->machine;
        if (machine.id == name || normalize_domain_name(machine.name) == wanted ||
            normalize_domain_name(machine.dns_name) == wanted)
            return neighbour.get();
    }
    return nullptr;
}

Neighbour* Neighbours::sender_of(Bytes packet) {
    const auto sender = Seal::sender_of(packet);
    const auto found = sender ? by_key_.find(*sender) : by_key_.end();
    return found == by_key_.end() ? nullptr : found->second;
}

Neighbour* Neighbours::toward(const IpAddress& destination) {
    if (Neighbour* const machine = at(destination)) return machine;
    for (const auto& [length, route] : routes_)
        if (route.first.contains(destination)) return route.second;
    return exit_;
}

}  // namespace torvale::tailnet
