#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/address.h"
#include "base/error.h"

// The system's routes and the rules by which it chooses among its tables, as far as capturing
// traffic needs them.
namespace torvale {

// One way to a network without a router in between.
struct LinkRoute {
    IpNetwork to;
    uint32_t interface = 0;  // its number
    uint32_t metric = 0;
    std::optional<IpAddress> source;  // the own address that packets get

    auto operator<=>(const LinkRoute&) const = default;
};

inline constexpr uint32_t kNowhere = 0;  // in place of a table: there is no way

struct RoutingRule {
    IpAddress::Family family = IpAddress::Family::V4;
    uint32_t priority = 0;
    uint32_t table = kNowhere;
    uint32_t skips_to = 0;  // in place of a table: the priority of a landing further on

    // What packets it is for. Absent: all.
    std::optional<IpNetwork> destination;
    std::optional<IpAddress> source;
    std::optional<uint32_t> mark;
    std::optional<uint32_t> user;
    std::string from_interface;
    std::optional<uint16_t> source_port;
    std::optional<uint16_t> destination_port;

    auto operator<=>(const RoutingRule&) const = default;

    // It does nothing itself. Those that skip to it need it to be there.
    bool is_landing() const { return skips_to == priority; }
};

// In which they can be set, one after the other.
void put_in_order(std::vector<RoutingRule>& rules);

// Those that `add_rule` has made, in this process or another, in order. They bear a mark of this
// program's.
Result<std::vector<RoutingRule>> read_own_rules();

// Marks by which other programs' rules let packets go the usual way, such as those of a VPN itself.
Result<std::set<uint32_t>> read_marks_of_others();

Result<> add_rule(const RoutingRule& rule);     // no error when it is there
Result<> remove_rule(const RoutingRule& rule);  // no error when it is gone

// The networks that the machine itself is in, less those of one interface. Where it has no address,
// and only a neighbour says so, come last.
Result<std::vector<LinkRoute>> read_own_networks(uint32_t except_interface);

// Bridges by name, with their own addresses. What passes over one bears another's.
using HardwareAddress = std::array<uint8_t, 6>;
Result<std::map<std::string, HardwareAddress>> read_bridges();

Result<std::vector<LinkRoute>> read_table(uint32_t table);
Result<> add_route(uint32_t table, const LinkRoute& route);     // no error when it is there
Result<> remove_route(uint32_t table, const LinkRoute& route);  // no error when it is gone

}  // namespace torvale
