#include "tunnel/destination.h"

#include <algorithm>
#include <utility>

#include "base/random.h"

namespace torvale {

Result<> recover_destination(Metadata& metadata, DnsEngine& dns) {
    if (!metadata.host.empty()) {
        auto entry = dns.hosts_entry(metadata.host);
        if (auto* alias = entry ? std::get_if<std::string>(&*entry) : nullptr)
            metadata.host = std::move(*alias);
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

std::optional<IpAddress> hosts_address(const Metadata& metadata, const DnsEngine& dns) {
    if (metadata.host.empty()) return {};
    const auto entry = dns.hosts_entry(metadata.host);
    const auto* addresses = entry ? std::get_if<std::vector<IpAddress>>(&*entry) : nullptr;
    if (!addresses || addresses->empty()) return {};
    if (metadata.destination_ip &&
        std::ranges::find(*addresses, metadata.destination_ip) != addresses->end())
        return metadata.destination_ip;
    return (*addresses)[random_below(addresses->size())];
}

}  // namespace torvale
