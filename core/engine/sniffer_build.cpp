#include "engine/sniffer_build.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/ip_range_set.h"
#include "rules/domain_list.h"

namespace torvale {
namespace {

SniffedProtocol build_protocol(const SniffProtocol& config) {
    SniffedProtocol protocol{config.ports, config.override_destination};
    const uint32_t usual = config.kind == SniffProtocol::Kind::Http ? 80 : 443;
    if (protocol.ports.empty()) protocol.ports = {{usual, usual}};
    return protocol;
}

using IpList = std::vector<std::shared_ptr<const IpMatcher>>;

Result<IpList> build_ip_list(const SniffExceptions& config, std::string_view name,
                             RuleResources& resources) {
    IpList list;
    const auto add = [&](auto found) -> Result<> {
        if (!found) return fail(found.error().while_doing(std::string(name)));
        list.push_back(std::move(*found));
        return {};
    };
    for (const std::string& country : config.geoip)
        TRY(add(resources.geoip(country)));
    for (const std::string& rule_set : config.rule_sets)
        TRY(add(resources.ip_rule_set(rule_set)));
    if (!config.networks.empty()) {
        IpRanges ranges;
        for (const IpNetwork& network : config.networks)
            ranges.add(network);
        list.push_back(std::make_shared<const IpRangeSet>(std::move(ranges)));
    }
    return list;
}

}  // namespace

Result<std::shared_ptr<Sniffer>> build_sniffer(const SnifferConfig& config,
                                               RuleResources& resources) {
    SniffSettings settings;
    for (const SniffProtocol& protocol : config.protocols) {
        // Of a protocol that stands there twice, the last entry counts.
        auto& sniffed = protocol.kind == SniffProtocol::Kind::Tls    ? settings.tls
                        : protocol.kind == SniffProtocol::Kind::Http ? settings.http
                                                                     : settings.quic;
        sniffed = build_protocol(protocol);
    }
    settings.force_domain =
        TRY(build_domain_list(config.force_domains, "sniffer.force-domain", resources));
    settings.skip_domain =
        TRY(build_domain_list(config.skip_domains, "sniffer.skip-domain", resources));
    settings.skip_source =
        TRY(build_ip_list(config.skip_sources, "sniffer.skip-src-address", resources));
    settings.skip_destination =
        TRY(build_ip_list(config.skip_destinations, "sniffer.skip-dst-address", resources));
    settings.force_dns_mapping = config.force_dns_mapping;
    settings.parse_pure_ip = config.parse_pure_ip;
    if (!config.enable) return nullptr;
    return std::make_shared<Sniffer>(std::move(settings));
}

}  // namespace torvale
