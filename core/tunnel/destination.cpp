#include "tunnel/destination.h"

#include <algorithm>
#include <utility>

#include "base/random.h"

namespace torvale {

Result<> recover_destination(Metadata& metadata, DnsEngine& dns) {
    if (!metadata.host.empty()) {
        if (auto entry = dns.hosts_entry(metadata.host)) metadata.host = std::move(entry->name);
        return {};
    }
    auto recovered = TRY(dns.recover_name(*metadata.destination_ip));
    if (!recovered) return {};
    metadata.host = std::move(recovered->host);
    metadata.dns_mode = recovered->mode;
    metadata.destination_ip = recovered->address;
    if (recovered->dns_query) metadata.trace->dns_queries.push_back(*recovered->dns_query);
    return {};
}

std::optional<IpAddress> hosts_address(const Metadata& metadata, const RuntimeSnapshot& snapshot) {
    if (metadata.host.empty()) return {};
    const auto entry = snapshot.dns->hosts_entry(metadata.host);
    if (!entry || !entry->addresses || entry->addresses->empty()) return {};
    const std::vector<IpAddress>& addresses = *entry->addresses;
    if (metadata.destination_ip &&
        std::ranges::find(addresses, metadata.destination_ip) != addresses.end())
        return metadata.destination_ip;
    return addresses[random_below(addresses.size())];
}

}  // namespace torvale
