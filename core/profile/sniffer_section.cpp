#include <fmt/format.h>

#include "base/text.h"
#include "options/section_reader.h"
#include "profile/sections.h"

namespace torvale {
namespace {

using Ranges = std::vector<NumberRange>;

void add_ports(Ranges& ports, std::string_view text, std::string_view place = {}) {
    auto ranges = parse_number_ranges(text, UINT16_MAX);
    if (!ranges) throw OptionError(fmt::format("{}{}", place, ranges.error().text()));
    ports.insert(ports.end(), ranges->begin(), ranges->end());
}

SniffProtocol::Kind read_protocol(std::string_view name) {
    if (equal_ignoring_case(name, "HTTP")) return SniffProtocol::Kind::Http;
    if (equal_ignoring_case(name, "TLS")) return SniffProtocol::Kind::Tls;
    if (equal_ignoring_case(name, "QUIC")) return SniffProtocol::Kind::Quic;
    throw OptionError(fmt::format("not find the sniffer[{}]", name));
}

// The names after "geoip:" or "rule-set:"; anything behind another colon doesn't count.
bool take_names(std::string_view text, std::string_view prefix, std::vector<std::string>& names) {
    if (!equal_ignoring_case(text.substr(0, prefix.size()), prefix)) return false;
    text.remove_prefix(prefix.size());
    for (std::string_view name : Split(text.substr(0, text.find(':')), ','))
        names.emplace_back(name);
    return true;
}

SniffExceptions read_exceptions(SectionReader& reader, std::string_view key) {
    SniffExceptions exceptions;
    for (const std::string& text : reader.texts(key)) {
        if (take_names(text, "geoip:", exceptions.geoip) ||
            take_names(text, "rule-set:", exceptions.rule_sets))
            continue;
        if (auto network = IpNetwork::parse(text)) {
            exceptions.networks.push_back(*network);
        } else if (auto address = IpAddress::parse(text)) {
            exceptions.networks.push_back(IpNetwork::of_one(*address));
        } else {
            throw OptionError(fmt::format("error in {}, error:invalid CIDR {}", key, text));
        }
    }
    return exceptions;
}

std::vector<SniffProtocol> read_protocols(const YamlMapping& sniff, bool override_destination) {
    std::vector<SniffProtocol> protocols;
    for (const auto& [name, settings] : sniff) {
        SniffProtocol protocol{.kind = read_protocol(name),
                               .override_destination = override_destination};
        if (auto* entries = settings.mapping()) {
            if (auto* ports = entries->find("ports"))
                for (const std::string& text : to_texts(*ports))
                    add_ports(protocol.ports, text, fmt::format("sniffer.sniff.{}.ports: ", name));
            if (auto* own = entries->find("override-destination"))
                protocol.override_destination = to_flag(*own).value_or(override_destination);
        }
        protocols.push_back(std::move(protocol));
    }
    return protocols;
}

}  // namespace

SnifferConfig read_sniffer_section(const YamlMapping& sniffer) {
    std::vector<OptionNote> notes;
    SectionReader reader(sniffer, notes, "sniffer");
    SnifferConfig config;
    config.enable = reader.flag("enable");
    config.override_destination = reader.flag("override-destination");
    config.force_dns_mapping = reader.flag("force-dns-mapping");
    config.parse_pure_ip = reader.flag("parse-pure-ip");
    config.force_domains = reader.texts("force-domain");
    config.skip_domains = reader.texts("skip-domain");
    config.skip_sources = read_exceptions(reader, "skip-src-address");
    config.skip_destinations = read_exceptions(reader, "skip-dst-address");
    if (const YamlMapping* sniff = reader.mapping("sniff"))
        config.protocols = read_protocols(*sniff, config.override_destination);
    if (!config.protocols.empty()) return config;

    // The older form: one list of protocols that share their ports.
    Ranges ports;
    for (const std::string& text : reader.texts("port-whitelist"))
        add_ports(ports, text);
    for (const std::string& name : reader.texts("sniffing"))
        config.protocols.push_back({read_protocol(name), ports, config.override_destination});
    return config;
}

}  // namespace torvale
