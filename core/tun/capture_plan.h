#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "tun/packet_filter.h"
#include "tun/system_routing.h"
#include "tun/tun_options.h"

// How the machine's traffic gets into the device. Rules send it to a table of its own, which knows
// the device and, because the longest prefix wins, the private networks that the machine itself is
// in. What that table doesn't know, and whatever isn't to get into the device, goes the way that it
// would without these rules: by the usual table, or through a VPN.
namespace torvale {

// What else there is in the system.
struct Surroundings {
    std::vector<LinkRoute> own_networks;
    std::vector<IpAddress> own_addresses;  // of other interfaces
    struct Passing {
        std::set<uint32_t> marks;        // of the core's own packets, and of other VPNs'
        std::set<std::string> ways_out;  // interfaces that lead to the internet
        std::map<std::string, HardwareAddress> bridges;

        bool operator==(const Passing&) const = default;
    } passing;
    bool offers_ipv6 = false;
};

inline constexpr uint32_t kCaptureTable = 2022;
inline constexpr uint32_t kCaptureMark = 2022;  // of packets that are led into the device late
inline constexpr uint32_t kFirstCaptureRule = 9000;
inline constexpr uint32_t kFirstForemostRule = 100;  // ahead of those that others add later
inline constexpr uint32_t kFirstAnswerRule = 50;     // ahead of those that others add even then

// Where all IPv6 addresses of the internet are.
extern const IpNetwork kInternetV6;

// Each in the order in which they are to be set, sorted.
std::vector<LinkRoute> plan_routes(const TunOptions& options, uint32_t device,
                                   const Surroundings& around);
// What nobody but the core answers may come ahead of all else.
std::vector<RoutingRule> plan_rules(const TunOptions& options, const Surroundings& around,
                                    uint32_t first_priority, uint32_t first_answer_priority);

// An address that everybody's packets should reach through the device. Absent: not everybody's do.
std::optional<IpAddress> captured_for_all(const TunOptions& options);

// The next address in the device's network, where the core answers DNS. Absent in a network of one.
std::optional<IpAddress> dns_address(const IpNetwork& device);

// A target of `dns-hijack`, such as "any:53", "udp://any:53" or "[::1]:53".
Result<SocketAddress> parse_dns_hijack(std::string_view entry);

// Sends DNS questions to the core that would leave by another interface, and with a strict route
// refuses what would slip past it.
std::vector<PacketFilter::Chain> plan_filter(const TunOptions& options, std::string_view device,
                                             const std::vector<SocketAddress>& hijacked,
                                             const std::set<uint32_t>& own_marks);

// Notes the core's marks with its connections: other firewalls give packets marks of their own.
std::vector<FilterRule> keep_marks(const std::set<uint32_t>& own_marks);
inline constexpr const char* kOwnMarks = "own";  // the chain for it

// Accepts packets with these marks, and those of users whom the profile leaves out.
std::vector<FilterRule> pass_senders(const TunConfig& config, const std::set<uint32_t>& marks);
inline constexpr const char* kPassing = "passing";  // the chain for it

// Accepts what neighbours send through this machine, where it serves none, and what they send each
// other over one of its bridges.
std::vector<FilterRule> pass_neighbours(const TunOptions& options, const Surroundings& around);
inline constexpr const char* kNeighbours = "neighbours";  // the chain for it

// Keeps the device's addresses from neighbours: they could send programs forged answers there.
std::vector<PacketFilter::Chain> plan_guard(const TunOptions& options, std::string_view device);

// While the network offers no IPv6, keeps programs from using it in the moment in which it comes.
std::vector<PacketFilter::Chain> plan_wait_for_ipv6(std::string_view device,
                                                    const std::set<uint32_t>& own_marks);

// Lets nobody but the core begin anything, and nothing go on past the device that has come through
// it.
std::vector<PacketFilter::Chain> plan_hold(const TunOptions& options,
                                           const std::set<uint32_t>& own_marks);

// The only ones of the device that is about to go: what its programs already have.
std::vector<RoutingRule> plan_farewell(const TunOptions& options);

}  // namespace torvale
