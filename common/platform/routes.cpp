/*
 * Answers in two ways where packets go. `read_routes` dumps the kernel's routes, `read_route`
 * keeps the usable ones of the main table, and `best_route` and `best_default_route` choose among
 * them here, which lets `interface_toward` leave out a device. `is_routed_here` and
 * `present_interface_toward` instead have the kernel decide about one address through
 * `ask_for_way`, with all its rules and tables.
 */
#include "platform/routes.h"

#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/socket.h>

#include <algorithm>
#include <functional>
#include <optional>
#include <unordered_map>

#include "log/log.h"
#include "platform/netlink.h"
#include "platform/netlink_attributes.h"

namespace torvale {
namespace {

// Asking for each takes as long as ten routes do.
class InterfaceNames {
  public:
    // An interface without a name is remembered as an empty string and not asked for again.
    const std::string& of(uint32_t interface) {
        const auto [entry, is_new] = names_.try_emplace(interface);
        char name[IF_NAMESIZE];
        if (is_new && if_indextoname(interface, name)) entry->second = name;
        return entry->second;
    }

  private:
    std::unordered_map<uint32_t, std::string> names_;
};

// Absent for routes that carry no traffic to other machines.
std::optional<SystemRoute> read_route(const nlmsghdr& message, InterfaceNames& names) {
    const auto [head, attributes] = read_message<rtmsg>(message);
    if (message.nlmsg_type != RTM_NEWROUTE || head.rtm_type != RTN_UNICAST) return {};
    // The header has only 8 bits for the table. A number such as 1000 doesn't fit, so RTA_TABLE
    // replaces it where present.
    uint32_t table = head.rtm_table, interface = 0;
    unsigned flags = head.rtm_flags;
    SystemRoute route;
    uint8_t octets[16]{};
    read_attributes(attributes, [&](uint16_t type, Bytes value) {
        switch (type) {
            case RTA_TABLE:
                table = value_of<uint32_t>(value);
                break;
            case RTA_DST:
                std::ranges::copy(value.first(std::min(value.size(), sizeof octets)), octets);
                break;
            case RTA_OIF:
                interface = value_of<uint32_t>(value);
                break;
            case RTA_MULTIPATH: {  // the first of several ways stands for all
                const auto hop = value_of<rtnexthop>(value);
                interface = uint32_t(hop.rtnh_ifindex);
                // With several ways the state is kept per hop, so the first hop's flags count like
                // the route's own.
                flags |= hop.rtnh_flags;
                break;
            }
            case RTA_PRIORITY:
                route.metric = value_of<uint32_t>(value);
                break;
        }
    });
    if (table != RT_TABLE_MAIN || (flags & (RTNH_F_DEAD | RTNH_F_LINKDOWN))) return {};
    route.interface = names.of(interface);
    // Also drops routes that name no interface: index 0 belongs to none.
    if (route.interface.empty()) return {};
    const bool is_v4 = head.rtm_family == AF_INET;
    route.to = {IpAddress::from_bytes({octets, is_v4 ? 4uz : 16uz}), head.rtm_dst_len};
    return route;
}

// Of packets with this mark. No answer: there is none.
void ask_for_way(const IpAddress& to, uint32_t mark,
                 const std::function<void(const nlmsghdr&)>& answer) {
    rtmsg question{};
    question.rtm_family = to.is_v4() ? AF_INET : AF_INET6;
    // The whole address counts: 32 bits for IPv4, 128 for IPv6.
    question.rtm_dst_len = IpNetwork::of_one(to).prefix_length;
    (void)ask_netlink(
        NETLINK_ROUTE, RTM_GETROUTE, 0,
        NetlinkAttributes().put(RTA_DST, to.octets()).put_value(RTA_MARK, mark).behind(question),
        answer);
}

}  // namespace

Result<std::vector<SystemRoute>> read_routes() {
    std::vector<SystemRoute> routes;
    InterfaceNames names;
    // If either family can't be read, the whole call fails and doesn't return half a table.
    for (const uint8_t family : {AF_INET, AF_INET6}) {
        rtmsg question{};
        question.rtm_family = family;
        TRY(ask_netlink(NETLINK_ROUTE, RTM_GETROUTE, NLM_F_DUMP,
                        {reinterpret_cast<const uint8_t*>(&question), sizeof question},
                        [&](const nlmsghdr& message) {
                            if (auto route = read_route(message, names))
                                routes.push_back(std::move(*route));
                        }));
    }
    return routes;
}

// Empty if the kernel gave no answer, which is not the same as false: callers can tell "elsewhere"
// from "unknown".
std::optional<bool> is_routed_here(const IpAddress& ip) {
    std::optional<bool> is_here;
    ask_for_way(ip, 0, [&](const nlmsghdr& message) {
        is_here = read_message<rtmsg>(message).first.rtm_type == RTN_LOCAL;
    });
    return is_here;
}

std::string present_interface_toward(const IpAddress& ip, uint32_t mark) {
    // Zeroed, so that without an answer, or with one that isn't unicast, the result is an empty
    // string.
    char name[IF_NAMESIZE]{};
    ask_for_way(ip, mark, [&](const nlmsghdr& message) {
        const auto [head, attributes] = read_message<rtmsg>(message);
        if (head.rtm_type != RTN_UNICAST) return;
        read_attributes(attributes, [&](uint16_t type, Bytes value) {
            if (type == RTA_OIF) if_indextoname(value_of<uint32_t>(value), name);
        });
    });
    return name;
}

// The result points into `routes` and is valid only as long as that vector is left unchanged. It
// is null if no route contains the address. On a full tie the earlier route stays, because both
// comparisons are strict.
const SystemRoute* best_route(const std::vector<SystemRoute>& routes, const IpAddress& to) {
    const SystemRoute* best = nullptr;
    for (const SystemRoute& route : routes)
        if (route.to.contains(to) &&
            (!best || route.to.prefix_length > best->to.prefix_length ||
             (route.to.prefix_length == best->to.prefix_length && route.metric < best->metric)))
            best = &route;
    return best;
}

// IPv4 and IPv6 defaults compete by metric alone.
const SystemRoute* best_default_route(const std::vector<SystemRoute>& routes) {
    const SystemRoute* best = nullptr;
    for (const SystemRoute& route : routes)
        if (route.to.prefix_length == 0 && (!best || route.metric < best->metric)) best = &route;
    return best;
}

std::string interface_toward(const IpAddress& ip, std::string_view own) {
    auto routes = read_routes();
    if (!routes) {
        log_warning("read the system's routes: {}", routes.error().text());
        return {};
    }
    // Removed before the choice, so that the next best route comes up where an excluded one would
    // have won.
    std::erase_if(*routes, [&](const SystemRoute& route) {
        return route.interface == "lo" || route.interface == own;
    });
    const SystemRoute* route = best_route(*routes, ip);
    // Reached when nothing contains the address, as with an IPv6 address on a machine that has
    // only an IPv4 default: that route's interface is then the answer.
    if (!route) route = best_default_route(*routes);
    return route ? route->interface : "";
}

}  // namespace torvale
