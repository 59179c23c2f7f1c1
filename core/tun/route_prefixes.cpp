#include "tun/route_prefixes.h"

#include <optional>
#include <utility>

#include "base/ip_range_set.h"

namespace torvale {
namespace {

template <class Number>
using Ranges = std::vector<IpRange<Number>>;

// Both are sorted, and none of their ranges touch.
template <class Number>
Ranges<Number> subtract(const Ranges<Number>& include, const Ranges<Number>& exclude) {
    Ranges<Number> left;
    for (auto [first, last] : include) {
        bool is_used_up = false;
        for (const auto& out : exclude) {
            if (out.last < first || out.first > last) continue;
            if (first < out.first) left.push_back({first, out.first - 1});
            is_used_up = out.last >= last;
            if (is_used_up) break;
            first = out.last + 1;
        }
        if (!is_used_up) left.push_back({first, last});
    }
    return left;
}

IpRanges ranges_of(const std::vector<IpNetwork>& networks) {
    IpRanges ranges;
    for (const IpNetwork& network : networks)
        ranges.add(network);
    return IpRangeSet(std::move(ranges)).ranges();
}

}  // namespace

std::vector<IpNetwork> route_prefixes(IpAddress::Family family,
                                      const std::vector<IpNetwork>& include,
                                      const std::vector<IpNetwork>& exclude) {
    const auto of_family = [family](std::vector<IpNetwork> networks) {
        std::erase_if(networks, [family](const auto& n) { return n.address.family != family; });
        return networks;
    };
    auto wanted = of_family(include);
    if (wanted.empty()) wanted = {{IpAddress{family}, 0}};
    const IpRanges in = ranges_of(wanted), out = ranges_of(of_family(exclude));
    std::vector<IpNetwork> networks;
    const auto add = [&](const auto& ranges) {
        for (const auto& range : ranges)
            for (std::optional left = range; left;)
                networks.push_back(cut_network(left));
    };
    add(subtract(in.v4, out.v4));
    add(subtract(in.v6, out.v6));
    return networks;
}

}  // namespace torvale
