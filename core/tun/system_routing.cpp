#include "tun/system_routing.h"

#include <linux/fib_rules.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <tuple>

#include "platform/netlink.h"
#include "platform/netlink_attributes.h"

namespace torvale {
namespace {

constexpr IpAddress::Family kFamilies[] = {IpAddress::Family::V4, IpAddress::Family::V6};

constexpr uint8_t kOrigin = 202;  // who has made a rule; a number that nobody else uses

uint8_t number_of(IpAddress::Family family) {
    return family == IpAddress::Family::V4 ? AF_INET : AF_INET6;
}

Result<> change(uint16_t type, uint16_t flags, Bytes message, int harmless) {
    auto done = ask_netlink(NETLINK_ROUTE, type, uint16_t(NLM_F_ACK | flags), message,
                            [](const nlmsghdr&) {});
    if (done || done.error().os_code == harmless) return {};
    return done;
}

uint8_t action_of(const RoutingRule& rule) {
    if (rule.skips_to) return rule.is_landing() ? FR_ACT_NOP : FR_ACT_GOTO;
    return rule.table == kNowhere ? FR_ACT_UNREACHABLE : FR_ACT_TO_TBL;
}

std::vector<uint8_t> message_of(const RoutingRule& rule) {
    fib_rule_hdr head{};
    head.family = number_of(rule.family);
    head.action = action_of(rule);
    head.table = rule.table < 256 ? uint8_t(rule.table) : uint8_t(RT_TABLE_UNSPEC);
    NetlinkAttributes attributes;
    attributes.put_value(FRA_PRIORITY, rule.priority)
        .put_value(FRA_TABLE, rule.table)
        .put_value(FRA_PROTOCOL, kOrigin);
    if (head.action == FR_ACT_GOTO) attributes.put_value(FRA_GOTO, rule.skips_to);
    if (rule.destination) {
        head.dst_len = rule.destination->prefix_length;
        attributes.put(FRA_DST, rule.destination->address.octets());
    }
    if (rule.source) {
        head.src_len = IpNetwork::of_one(*rule.source).prefix_length;
        attributes.put(FRA_SRC, rule.source->octets());
    }
    if (rule.mark) attributes.put_value(FRA_FWMARK, *rule.mark);
    if (rule.user) attributes.put_value(FRA_UID_RANGE, fib_rule_uid_range{*rule.user, *rule.user});
    if (!rule.from_interface.empty()) attributes.put_text(FRA_IIFNAME, rule.from_interface);
    const auto put_port = [&](uint16_t type, std::optional<uint16_t> port) {
        if (port) attributes.put_value(type, fib_rule_port_range{*port, *port});
    };
    put_port(FRA_SPORT_RANGE, rule.source_port);
    put_port(FRA_DPORT_RANGE, rule.destination_port);
    return attributes.behind(head);
}

bool is_own(const nlmsghdr& message) {
    bool is_own = false;
    read_attributes(read_message<fib_rule_hdr>(message).second, [&](uint16_t type, Bytes value) {
        is_own |= type == FRA_PROTOCOL && value_of<uint8_t>(value) == kOrigin;
    });
    return is_own;
}

RoutingRule read_rule(const nlmsghdr& message) {
    const auto [head, attributes] = read_message<fib_rule_hdr>(message);
    RoutingRule rule{head.family == AF_INET ? IpAddress::Family::V4 : IpAddress::Family::V6, 0,
                     head.table};
    read_attributes(attributes, [&](uint16_t type, Bytes value) {
        switch (type) {
            case FRA_PRIORITY:
                rule.priority = value_of<uint32_t>(value);
                break;
            case FRA_TABLE:
                rule.table = value_of<uint32_t>(value);
                break;
            case FRA_GOTO:
                rule.skips_to = value_of<uint32_t>(value);
                break;
            case FRA_DST:
                rule.destination = {IpAddress::from_bytes(value), head.dst_len};
                break;
            case FRA_SRC:
                rule.source = IpAddress::from_bytes(value);
                break;
            case FRA_FWMARK:
                rule.mark = value_of<uint32_t>(value);
                break;
            case FRA_UID_RANGE:
                rule.user = value_of<fib_rule_uid_range>(value).start;
                break;
            case FRA_IIFNAME:
                rule.from_interface = as_text(value.first(value.size() - 1));
                break;
            case FRA_SPORT_RANGE:
                rule.source_port = value_of<fib_rule_port_range>(value).start;
                break;
            case FRA_DPORT_RANGE:
                rule.destination_port = value_of<fib_rule_port_range>(value).start;
                break;
        }
    });
    if (head.action == FR_ACT_NOP) rule.skips_to = rule.priority;
    return rule;
}

Result<> read_all_rules(const std::function<void(const nlmsghdr&)>& read) {
    for (const auto family : kFamilies) {
        fib_rule_hdr question{};
        question.family = number_of(family);
        const auto done = ask_netlink(NETLINK_ROUTE, RTM_GETRULE, NLM_F_DUMP,
                                      NetlinkAttributes().behind(question), read);
        const bool knows_family = done || done.error().os_code != EAFNOSUPPORT;
        if (knows_family) TRY(done);
    }
    return {};
}

struct FoundRoute {
    LinkRoute route;
    uint32_t table = 0;
    bool is_on_link = true;
    uint8_t origin = 0;
};

FoundRoute read_route(const nlmsghdr& message) {
    const auto [head, attributes] = read_message<rtmsg>(message);
    FoundRoute found{.table = head.rtm_table, .origin = head.rtm_protocol};
    IpAddress& to = found.route.to.address;
    to.family = head.rtm_family == AF_INET ? IpAddress::Family::V4 : IpAddress::Family::V6;
    found.route.to.prefix_length = head.rtm_dst_len;
    found.is_on_link = head.rtm_type == RTN_UNICAST;
    read_attributes(attributes, [&](uint16_t type, Bytes value) {
        switch (type) {
            case RTA_TABLE:
                found.table = value_of<uint32_t>(value);
                break;
            case RTA_DST:
                std::ranges::copy(value, to.bytes.begin());
                break;
            case RTA_OIF:
                found.route.interface = value_of<uint32_t>(value);
                break;
            case RTA_PRIORITY:
                found.route.metric = value_of<uint32_t>(value);
                break;
            case RTA_PREFSRC:
                found.route.source = IpAddress::from_bytes(value);
                break;
            case RTA_GATEWAY:
            case RTA_VIA:
            case RTA_MULTIPATH:
                found.is_on_link = false;
                break;
        }
    });
    return found;
}

Result<std::vector<FoundRoute>> read_all_routes(uint32_t table) {
    std::vector<FoundRoute> routes;
    for (const auto family : kFamilies) {
        rtmsg question{};
        question.rtm_family = number_of(family);
        TRY(ask_netlink(NETLINK_ROUTE, RTM_GETROUTE, NLM_F_DUMP,
                        NetlinkAttributes().put_value(RTA_TABLE, table).behind(question),
                        [&](const nlmsghdr& message) {
                            FoundRoute found = read_route(message);
                            // A system without IPv6 answers with all that it has.
                            if (found.table == table && found.route.to.address.family == family)
                                routes.push_back(std::move(found));
                        }));
    }
    return routes;
}

std::vector<uint8_t> message_of(uint32_t table, const LinkRoute& route) {
    rtmsg head{};
    head.rtm_family = number_of(route.to.address.family);
    head.rtm_dst_len = route.to.prefix_length;
    head.rtm_protocol = RTPROT_STATIC;
    head.rtm_scope = route.to.address.is_v4() ? RT_SCOPE_LINK : RT_SCOPE_UNIVERSE;
    head.rtm_type = RTN_UNICAST;
    NetlinkAttributes attributes;
    attributes.put_value(RTA_TABLE, table).put_value(RTA_OIF, route.interface);
    if (route.to.prefix_length) attributes.put(RTA_DST, route.to.address.octets());
    if (route.metric) attributes.put_value(RTA_PRIORITY, route.metric);
    if (route.source) attributes.put(RTA_PREFSRC, route.source->octets());
    return attributes.behind(head);
}

}  // namespace

void put_in_order(std::vector<RoutingRule>& rules) {
    std::ranges::sort(rules, {}, [](const RoutingRule& rule) {
        return std::tuple(!rule.is_landing(), rule.priority, rule);
    });
}

Result<std::vector<RoutingRule>> read_own_rules() {
    std::vector<RoutingRule> rules;
    TRY(read_all_rules([&](const nlmsghdr& message) {
        if (is_own(message)) rules.push_back(read_rule(message));
    }));
    put_in_order(rules);
    return rules;
}

Result<std::set<uint32_t>> read_marks_of_others() {
    std::set<uint32_t> marks;
    TRY(read_all_rules([&](const nlmsghdr& message) {
        const RoutingRule rule = read_rule(message);
        const bool is_for_all_but =
            read_message<fib_rule_hdr>(message).first.flags & FIB_RULE_INVERT;
        if (!is_own(message) && rule.mark.value_or(0) &&
            is_for_all_but != (rule.table == RT_TABLE_MAIN))
            marks.insert(*rule.mark);
    }));
    return marks;
}

Result<> add_rule(const RoutingRule& rule) {
    return change(RTM_NEWRULE, NLM_F_CREATE | NLM_F_EXCL, message_of(rule), EEXIST);
}

Result<> remove_rule(const RoutingRule& rule) {
    return change(RTM_DELRULE, 0, message_of(rule), ENOENT);
}

Result<std::vector<LinkRoute>> read_own_networks(uint32_t except_interface) {
    std::vector<LinkRoute> networks;
    const std::vector<FoundRoute> all = TRY(read_all_routes(RT_TABLE_MAIN));
    for (const uint8_t origin : {RTPROT_KERNEL, RTPROT_RA})
        for (const FoundRoute& found : all)
            if (found.origin == origin && found.is_on_link &&
                found.route.interface != except_interface)
                networks.push_back(found.route);
    return networks;
}

Result<std::map<std::string, HardwareAddress>> read_bridges() {
    std::map<std::string, HardwareAddress> bridges;
    TRY(ask_netlink(NETLINK_ROUTE, RTM_GETLINK, NLM_F_DUMP, NetlinkAttributes().behind(ifinfomsg{}),
                    [&](const nlmsghdr& message) {
                        std::string name;
                        HardwareAddress address{};
                        bool is_bridge = false;
                        read_attributes(read_message<ifinfomsg>(message).second, [&](uint16_t type,
                                                                                     Bytes value) {
                            if (type == IFLA_IFNAME) name = as_text(value.first(value.size() - 1));
                            if (type == IFLA_ADDRESS && value.size() == address.size())
                                std::ranges::copy(value, address.begin());
                            if (type != IFLA_LINKINFO) return;
                            read_attributes(value, [&](uint16_t what, Bytes kind) {
                                is_bridge |=
                                    what == IFLA_INFO_KIND && as_text(kind).starts_with("bridge");
                            });
                        });
                        if (is_bridge) bridges.emplace(std::move(name), address);
                    }));
    return bridges;
}

Result<std::vector<LinkRoute>> read_table(uint32_t table) {
    std::vector<LinkRoute> routes;
    for (FoundRoute& found : TRY(read_all_routes(table)))
        routes.push_back(std::move(found.route));
    return routes;
}

Result<> add_route(uint32_t table, const LinkRoute& route) {
    return change(RTM_NEWROUTE, NLM_F_CREATE | NLM_F_EXCL, message_of(table, route), EEXIST);
}

Result<> remove_route(uint32_t table, const LinkRoute& route) {
    return change(RTM_DELROUTE, 0, message_of(table, route), ESRCH);
}

}  // namespace torvale
